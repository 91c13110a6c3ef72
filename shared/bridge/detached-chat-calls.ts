import { cut } from "../cut.ts";
import { canonicalSn } from "../device-serial.ts";
import { filledText, finite, flag, mapped, optional, record, text, type ReadBy } from "../readers.ts";
import { group, mainWindow, oneWay, request } from "./kinds.ts";

const title = mapped(text(), (value) => cut(value, 256).toWellFormed());

/** A conversation that gets a window of its own, which reaches this one device only. */
export const detachedChat = record({
  agentId: filledText(256),
  conversationId: filledText(512),
  title: optional(title),
  deviceSn: optional(canonicalSn),
  /** Where on the screen it was dropped. Within the main window nothing opens. */
  droppedAt: optional(record({ x: finite, y: finite })),
});
export type DetachedChat = ReadBy<typeof detachedChat>;

export const detachedChatCalls = group("window", {
  openDetachedChat: request({ accepts: detachedChat, answers: flag, refused: false, from: mainWindow }),
  closeDetachedChats: oneWay({ from: mainWindow }),
  closeCurrentDetachedChat: oneWay({ from: ["detached-chat"] }),
  setDetachedChatTitle: oneWay({ accepts: title, from: ["detached-chat"] }),
});
