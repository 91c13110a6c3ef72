/** A picture as it travels in a message. */
export type MediaReference = { uri: string; mime: string };

/** Where the device shows a file, and a smaller picture of it. */
export type MediaUploader = {
  getViewUrl: (path: string) => string;
  getThumbnailUrl: (path: string, size: number) => string;
};

/** The pictures among the files, for the agent to look at. They can't be fetched yet; the agent gets their paths. */
export function prepareMessageMedia<File extends { type: string; name: string }>(
  files: readonly File[],
  _options: { mode: "dataurl"; uploader: MediaUploader },
): Promise<{ media: MediaReference[]; errors: { attachment: File; message: string }[] }> {
  const pictures = files.filter(({ type }) => type === "image");
  const errors = pictures.map((attachment) => ({ attachment, message: `${attachment.name}: not fetched` }));
  return Promise.resolve({ media: [], errors });
}
