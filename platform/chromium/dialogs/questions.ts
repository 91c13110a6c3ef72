import { finite } from "#shared/readers.ts";
import type { MessageQuestion } from "../../services.ts";
import { askInPage, messagePage } from "./message-page.ts";
import type { OwnDialogs } from "./own-dialogs.ts";

const WIDTH = 440;
const WIDTH_WITH_TEXT = 600;
const FIRST_HEIGHT = 180;

/** Answers the index of the chosen button. The box goes when what it asks about has ended. */
export async function ask(dialogs: OwnDialogs, question: MessageQuestion): Promise<number> {
  const { title, parent, signal, text, cancel = question.buttons.length - 1 } = question;
  const answer = Promise.withResolvers<number>();
  const zoom = await dialogs.zoom(parent);
  if (signal?.aborted || parent?.closed) return cancel;
  const window = dialogs.open({
    title,
    size: { width: (text ? WIDTH_WITH_TEXT : WIDTH) * zoom, height: FIRST_HEIGHT * zoom },
    parent,
    html: messagePage(question, dialogs.locale),
    script: askInPage,
    given: zoom,
    answer: (channel, value, window) => {
      if (channel !== "height") {
        answer.resolve(channel === "chosen" ? (finite(value) ?? cancel) : cancel);
        window.destroy();
        return;
      }
      const height = finite(value) ?? FIRST_HEIGHT;
      // Systems round: a point more or less would be mended for ever.
      if (Math.abs(height - window.state.normalBounds.height) > 1) window.setBounds({ height });
      window.show();
    },
    closed: () => {
      signal?.removeEventListener("abort", end);
      answer.resolve(cancel);
    },
  });
  const end = () => window.destroy();
  signal?.addEventListener("abort", end);
  return answer.promise;
}
