import { giveOutsideAnswer } from "../../outside-answers.ts";
import type { OutsideChoice, OutsideParty } from "../outside/parties.ts";
import { attemptAt } from "./connectors.ts";
import { SIGN_IN_HOST } from "./outside-addresses.ts";

/** The user has answered on the page of a service. It leads back to the application, where that takes our addresses. */
function settle({ address, as }: OutsideChoice) {
  const found = attemptAt(address);
  if (!found) {
    giveOutsideAnswer(address.searchParams.get("user_code"), as);
    return undefined;
  }
  const { attempt, connectors } = found;
  try {
    connectors.answer(attempt, as);
  } catch {
    // Another account than the one that was to be renewed: the attempt has ended with it.
  }
  const { callbackScheme: scheme, state, status } = attempt;
  if (!scheme || status === "pending") return undefined;
  const outcome = status === "active" ? "status=active" : `status=error&error=${attempt.error}`;
  return { status: 302, headers: { location: `${scheme}://connectors/callback?state=${state}&${outcome}` } };
}

const identities = ({ address }: { address: URL }): string[] => {
  const name = attemptAt(address)?.attempt.renews?.name;
  return name ? [name] : ["Robin at work"];
};

/** Who is asked when an account is connected. */
export const connectorParties: readonly OutsideParty[] = [
  {
    name: "An outside service",
    at: [`.${SIGN_IN_HOST}`],
    identities,
    settle,
  },
  { name: "飞书", at: ["open.feishu.cn", "accounts.feishu.cn", "applink.feishu.cn"], identities, settle },
  { name: "Lark", at: ["open.larksuite.com", "accounts.larksuite.com", "applink.larksuite.com"], identities, settle },
];
