export type ChatPaint = "first_feedback_paint" | "confirmed_thinking_paint" | "answer";

type PaintRequest = {
  name: ChatPaint;
  turnId: string;
  sessionId: string | null;
  /** Real words of the answer are among what was painted. */
  actualAnswerText?: boolean | undefined;
};
export type PaintHandle = { onRecorded: (recorded: () => void) => void };

/** Notes when something of a turn first reached the screen. Nothing measures that yet, so there is no handle. */
export const scheduleChatUxLatencyPaint = (_paint: PaintRequest): PaintHandle | undefined => undefined;

export const cancelChatUxLatencyPaint = (_handle: PaintHandle | undefined): void => {};
