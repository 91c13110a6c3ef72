import type { BrowserContextOptions } from "playwright-core";
import type { Scenario } from "#sim/device/scenario/steps.ts";
import type { Home, HomeOptions } from "#sim/home.ts";
import { openProfile } from "./pages.ts";
import { composerOf, signIn } from "./sign-in.ts";
import { openSignedIn } from "./open-signed-in.ts";
import { homeForTest } from "./simulated-home.ts";

export type ChatPage = Awaited<ReturnType<typeof chatPage>>;

type Wishes = Pick<HomeOptions, "keep"> & {
  /** The user has signed in by hand. */
  typed?: boolean;
  /** Changes the home before the page has read anything of it. */
  prepare?: (home: Home) => void;
};

/** The first page of a new chat, as a signed-in user of a simulated home sees it in a browser. */
export async function chatPage(
  scenario: Partial<Scenario>,
  options: BrowserContextOptions = {},
  { keep, typed = false, prepare }: Wishes = {},
) {
  const home = await homeForTest({
    ...(keep !== undefined && { keep }),
    pages: "out/pages",
    port: 0,
    scenario: { name: "chat", agents: [{ id: "main", name: "Tolv", isMain: true }], turns: [], ...scenario },
  });
  prepare?.(home);
  const baseURL = home.ready.url ?? "";
  const page = await (await openProfile({ baseURL, ...options })).newPage();
  if (typed) {
    await page.goto("/");
    await signIn(page);
  } else await openSignedIn(page, home.clouds.Global.signIn("demo@example.com"));
  /** The frames of a kind that the devices got. */
  const frames = (type: string) =>
    home.world.journal.entries.filter(({ frame }) => frame?.type === type).map(({ frame }) => frame?.data);
  return { home, page, composer: composerOf(page), frames, holds: home.world.holds };
}
