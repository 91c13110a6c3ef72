import { REGIONS, type Region } from "#shared/cloud-protocol.ts";
import { filledText, finite, oneOf, readJson, record, type ReadBy } from "#shared/readers.ts";
import { isRecent } from "#src/utils/is-recent.ts";

const KEY = "morvane_code_under_way";
/** No code is good for longer. */
const LIFE_MS = 10 * 60_000;

const codeFlow = record({
  id: filledText(200),
  kind: oneOf("sign-in-or-up", "code-login"),
  /** Whom the code was sent to, normalised. */
  identifier: filledText(320),
});
/** A code that was sent, and to whom. */
export type CodeFlow = ReadBy<typeof codeFlow>;

const sentCode = record({ region: oneOf(...REGIONS), flow: codeFlow, sentAt: finite, cooldown: finite });
export type SentCode = ReadBy<typeof sentCode>;

/** The tab may be the one in which the user now looks for the code, or be loaded anew. */
export const keepSentCode = (code: SentCode): void => sessionStorage.setItem(KEY, JSON.stringify(code));
export const forgetSentCode = (): void => sessionStorage.removeItem(KEY);

/** The code that can still be entered in this tab. */
export function keptSentCode(region: Region): SentCode | undefined {
  const code = readJson(sessionStorage.getItem(KEY) ?? "", sentCode);
  return code?.region === region && isRecent(code.sentAt, LIFE_MS) ? code : undefined;
}
