/** A form as the host can carry it: a text, or a blob that holds its files without having read them. */
export type EncodedForm = { body: string | Blob; contentType: string };

export function encodeMultipart(form: FormData): EncodedForm {
  const boundary = `----morvane-web-${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`;
  const parts = [...form].flatMap(([name, value]) => {
    const head = `--${boundary}\r\nContent-Disposition: form-data; name="${quotable(name)}"`;
    if (typeof value === "string") return [`${head}\r\n\r\n${value}\r\n`];
    const type = value.type || "application/octet-stream";
    return [`${head}; filename="${quotable(value.name || "blob")}"\r\nContent-Type: ${type}\r\n\r\n`, value, "\r\n"];
  });
  parts.push(`--${boundary}--\r\n`);
  const isText = parts.every((part) => typeof part === "string");
  return {
    body: isText ? parts.join("") : new Blob(parts),
    contentType: `multipart/form-data; boundary=${boundary}`,
  };
}

/** As browsers write names between the quotes of a form's header. */
const quotable = (name: string) => name.replaceAll("\r", "%0D").replaceAll("\n", "%0A").replaceAll('"', "%22");
