import { coreGraphics } from "../mac/foundation.ts";
import { macInput } from "../mac/input.ts";
import { macKeys } from "../mac/mac-keys.ts";
import { macLooking } from "../mac/mac-looking.ts";
import { macClipboard, macTexts, macWindows } from "../mac/other-programs.ts";
import { macPictures } from "../mac/pictures.ts";
import { rightsNow } from "../mac/rights-calls.ts";
import type { Log } from "../shell.ts";
import type { Desktop } from "./desktop.ts";

const sinceTouched = coreGraphics.func("double CGEventSourceSecondsSinceLastEventType(int32_t source, uint32_t kind)");
const [DEVICES, ANYTHING] = [1, 0xffffffff];

/** What the user hasn't allowed is absent. Keys that work everywhere can't be had by a program that isn't drawn there. */
export async function macDesktop(log: Log): Promise<Desktop> {
  const { accessibility, screenRecording } = rightsNow();
  if (!accessibility) log("info", "[desktop] the user hasn't let other programs be looked at");
  const looking = macLooking();
  looking.onLost(({ cause }) => cause && log("warning", "[desktop] other programs can't be had any more", cause));
  return {
    clipboard: macClipboard(looking),
    lastInput: async () => Math.round((sinceTouched(DEVICES, ANYTHING) as number) * 1000),
    ...(accessibility && {
      keys: macKeys,
      windows: macWindows(looking),
      texts: macTexts(looking),
      input: macInput(),
    }),
    ...(screenRecording && { pictures: macPictures }),
    end: () => looking.end(),
  };
}
