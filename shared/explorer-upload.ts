import { filledText, flag, record, type ReadBy, type Reader, text, wholeList } from "./readers.ts";

const notBlank: Reader<string> = (value) => {
  const sn = filledText(256)(value);
  return sn?.trim() ? sn : undefined;
};

/** Where to uploads from Explorer's menu go now, and in which language their question is asked. */
export const uploadContext = record({ deviceSn: notBlank, locale: text(64) });
export type UploadContext = ReadBy<typeof uploadContext>;

const explorerSource = record({ path: filledText(32_768), isDirectory: flag });
export type ExplorerSource = ReadBy<typeof explorerSource>;

export const explorerPayload = record({ sources: wholeList(explorerSource, 100), deviceSn: notBlank });
export type ExplorerPayload = ReadBy<typeof explorerPayload>;
