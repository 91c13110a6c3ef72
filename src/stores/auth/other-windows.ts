/** What the application's other windows have to know at once; what is stored they see by themselves. */
export type AuthNews = "signed-in" | "signed-out";

const CHANNEL = "morvane:auth";
let channel: BroadcastChannel | undefined;
const open = () => (channel ??= new BroadcastChannel(CHANNEL));

// oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has only this origin
export const tellOtherWindows = (news: AuthNews): void => open().postMessage(news);

export function hearOtherWindows(listener: (news: AuthNews) => void): () => void {
  const heard = ({ data }: MessageEvent<AuthNews>) => listener(data);
  const opened = open();
  opened.addEventListener("message", heard);
  return () => opened.removeEventListener("message", heard);
}
