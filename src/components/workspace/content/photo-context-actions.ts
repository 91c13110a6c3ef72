/** A photo or video on the device. */
export type MediaTarget = { path: string; name: string; fileType: 1 | 2; isDir: false };

/** Another window, or the photo preview, wants a photo shown in its folder or taken into a chat. */
export type PhotoContextRequest = {
  action: "context" | "chat";
  deviceSn: string;
  /** The account that asks. */
  principal: string;
  sessionEpoch: string;
  target: MediaTarget;
  targets: readonly MediaTarget[];
  /** Some were left out already. */
  truncated: boolean;
};

/** Answers whether the request was carried out. */
export type PhotoContextHandler = (request: PhotoContextRequest) => Promise<boolean>;

let handler: PhotoContextHandler | undefined;

/** Carries photo actions to the workspace. No page with photos asks for any yet. */
export const photoContextActions = {
  register(own: PhotoContextHandler, _options: { fromOtherWindows: boolean }): () => void {
    handler = own;
    return () => {
      if (handler === own) handler = undefined;
    };
  },
  request: async (request: PhotoContextRequest): Promise<boolean> => (await handler?.(request)) ?? false,
};
