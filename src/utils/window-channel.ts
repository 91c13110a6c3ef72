/** What the application's windows have to know of one another at once; what is stored they see by themselves. */
export function windowChannel<News>(name: string) {
  let channel: BroadcastChannel | undefined;
  const open = () => {
    try {
      return (channel ??= new BroadcastChannel(name));
    } catch {
      // A browser that may keep nothing refuses it, and this window stays by itself.
      return undefined;
    }
  };
  return {
    tell: (news: News): void => open()?.postMessage(news),
    hear(listener: (news: News) => void): () => void {
      const heard = ({ data }: MessageEvent<News>) => listener(data);
      const opened = open();
      opened?.addEventListener("message", heard);
      return () => opened?.removeEventListener("message", heard);
    },
  };
}
