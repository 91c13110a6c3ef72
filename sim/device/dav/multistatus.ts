import type { FileEntry } from "../files/entry.ts";
import { typeOf } from "../files/media.ts";

type Row = { entry: FileEntry; tag: string | undefined };

const escaped = (text: string) => text.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** The list that answers a PROPFIND: the asked thing itself first, then what lies in it. */
export function multistatus(asked: string, [first, ...below]: Row[]): string {
  const rows = [
    ...(first ? [response(asked, first)] : []),
    ...below.map((row) => response(`${asked}/${encodeURIComponent(row.entry.filename)}`, row)),
  ];
  return `<?xml version="1.0" encoding="utf-8"?><multistatus xmlns="DAV:">${rows.join("")}</multistatus>`;
}

function response(address: string, { entry, tag }: Row): string {
  const { filename, is_dir, size, created_at, mtime } = entry;
  const properties = [
    `<displayname>${escaped(filename)}</displayname>`,
    `<resourcetype>${is_dir ? "<collection/>" : ""}</resourcetype>`,
    `<getlastmodified>${new Date(mtime * 1000).toUTCString()}</getlastmodified>`,
    `<creationdate>${new Date(created_at * 1000).toISOString()}</creationdate>`,
    ...(is_dir
      ? []
      : [
          `<getcontentlength>${size}</getcontentlength>`,
          `<getcontenttype>${escaped(typeOf(filename))}</getcontenttype>`,
          `<getetag>${escaped(tag ?? "")}</getetag>`,
        ]),
  ];
  return [
    `<response><href>${escaped(address)}${is_dir ? "/" : ""}</href>`,
    `<propstat><prop>${properties.join("")}</prop><status>HTTP/1.1 200 OK</status></propstat></response>`,
  ].join("");
}
