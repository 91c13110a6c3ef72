import type { ComputerSound } from "#platform/services.ts";
import type { Log, Page } from "#platform/shell.ts";
import { meetingSoundCalls } from "#shared/bridge/recording-calls.ts";
import { SHARED_SOUND } from "#shared/meeting-sound.ts";
import type { Serve } from "../bridge/serve.ts";

type Heard = Awaited<ReturnType<ComputerSound["begin"]>>;

/** Gives a page that records what the computer plays, as long as it wants it and lives. */
export function serveSystemAudio(serve: Serve, sound: ComputerSound | undefined, log: Log): void {
  const hearing = new WeakMap<Page, Promise<Heard>>();
  const end = async (page: Page) => {
    const heard = hearing.get(page);
    hearing.delete(page);
    await (await heard?.catch(() => undefined))?.end();
  };
  const { onChanged } = serve(meetingSoundCalls, {
    supported: async () => (await sound?.isThere()) ?? false,
    begin: async ({ page, window }) => {
      if (!sound) return null;
      let heard = hearing.get(page);
      if (!heard) {
        heard = sound.begin(() => !page.life.ended && onChanged(true, window));
        hearing.set(page, heard);
        page.life.add(() => void end(page));
      }
      try {
        return (await heard).input ?? SHARED_SOUND;
      } catch (error) {
        hearing.delete(page);
        log("warning", "[meeting-recording] the computer's sound can't be had", error);
        return null;
      }
    },
    end: async ({ page }) => {
      await end(page);
      return true;
    },
  });
}
