/** What a send answers: whether a message was made of the text, and in which conversation it stands. */
export type ChatInputSendResult = boolean | { accepted: boolean; conversationId?: string };

export const parseChatInputSendResult = (result: ChatInputSendResult): { accepted: boolean; conversationId?: string } =>
  typeof result === "boolean" ? { accepted: result } : result;
