import { expect, test } from "vitest";
import { type Ending, playEndings } from "./play-endings.ts";

/** By hand, all of them: finish,reload,page crash,browser killed,host killed,quit,sign-out */
const endings = (process.env["MORVANE_TEST_ENDINGS"]?.split(",") ?? ["reload", "host killed"]) as Ending[];

test("whoever ends, each recording is there at the next start, with every byte that it had", async () => {
  const played = endings.map((ending) => ({ ending, seconds: 2 }));
  expect(await playEndings(played)).toBeUndefined();
});
