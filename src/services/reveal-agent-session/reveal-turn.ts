import type { ChatAccess } from "./chat-access.ts";
import { loadedTurnMessage } from "./find-anchor.ts";

const LOAD_MS = 8000;

const frame = () => new Promise<void>((resolve) => requestAnimationFrame(() => resolve()));

/** The id of the turn's message, as soon as it is loaded. */
export function waitForAgentSessionTurn(chat: ChatAccess, conversationId: string, turnId: string): Promise<string> {
  const loaded = loadedTurnMessage(chat, conversationId, turnId);
  if (loaded) return Promise.resolve(loaded.id);
  return new Promise((resolve, reject) => {
    const stop = chat.subscribe(() => {
      const message = loadedTurnMessage(chat, conversationId, turnId);
      if (!message) return;
      end();
      resolve(message.id);
    });
    const timer = setTimeout(() => {
      end();
      reject(new Error("Agent session target turn was not loaded"));
    }, LOAD_MS);
    const end = () => {
      stop();
      clearTimeout(timer);
    };
  });
}

function isInWindow({ width, height, top, bottom, left, right }: DOMRect): boolean {
  return width > 0 && height > 0 && bottom > 0 && right > 0 && top < innerHeight && left < innerWidth;
}

/** Brings the turn's message into view, and makes sure that it really is. */
export async function revealAgentSessionTurn(
  chat: ChatAccess,
  conversationId: string,
  turnId: string,
  check: () => void,
): Promise<void> {
  const messageId = await waitForAgentSessionTurn(chat, conversationId, turnId);
  check();
  // One frame to render it, one to lay it out.
  await frame();
  await frame();
  check();
  const message = document.getElementById(`chat-message-${messageId}`);
  if (!message) throw new Error("Agent session target message is not visible");
  message.scrollIntoView({ block: "center", behavior: "instant" });
  await frame();
  check();
  if (!isInWindow(message.getBoundingClientRect())) {
    throw new Error("Agent session target message did not enter the visible area");
  }
}
