const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;
const FORBIDDEN = /[\\/:*?"<>|\p{Cc}\u202a-\u202e\u2066-\u2069]/u;

/** Whether every system takes the name as it stands, and shows it as it is. */
function isSafeName(name: unknown): name is string {
  return (
    typeof name === "string" &&
    name !== "" &&
    name === name.trim() &&
    Buffer.byteLength(name) <= 200 &&
    !name.endsWith(".") &&
    !FORBIDDEN.test(name) &&
    !DEVICE_NAME.test(name)
  );
}

/** A name to which the host adds the ending. */
export const isSafeGeneratedBasename = (name: unknown): name is string =>
  isSafeName(name) && !/\.(pdf|png|md|txt)$/i.test(name);

export const isSafeExportFilename = (name: unknown): name is string => isSafeName(name) && /\.zip$/i.test(name);
