import { simplePage, escaped } from "../cloud/choice-page.ts";
import type { Steerable } from "../control/control.ts";
import type { Incoming, Reply } from "../http/serve.ts";
import { cashier } from "./cashier.ts";
import { phoneParts, type Shown } from "./parts.ts";

export const PHONE_PAGE = "/sim/phone";
/** More than any screen has. */
const MOST_PIXELS = 16_000_000;

const parts = [cashier, ...phoneParts];

const unknown = (text: string): Shown => ({
  title: "Nothing on this phone knows this code",
  text: text.length > 300 ? `${text.slice(0, 300)}…` : text,
});

/** What the phone makes of a code, or of the answer to what it asked about it. */
export async function scan(home: Steerable, text: string, how?: string): Promise<Shown> {
  for (const part of parts) {
    const shown = part.reads(text, home);
    if (shown) return how === undefined || !part.answers ? shown : part.answers(text, how, home);
  }
  return unknown(text);
}

/** The phone of whoever tries the application: it scans codes by their picture or text, and its applications answer. */
export const phonePages =
  (home: Steerable) =>
  ({ method, path, query, body }: Incoming): Promise<Reply> | undefined => {
    if (method === "GET" && path === PHONE_PAGE) return phonePage(home, query);
    if (method === "POST" && path === `${PHONE_PAGE}/picture`) return readPicture(query, body);
    return undefined;
  };

async function phonePage(home: Steerable, query: URLSearchParams): Promise<Reply> {
  const text = query.get("code")?.trim() ?? "";
  const shown = text ? await scan(home, text, query.get("how") ?? undefined) : undefined;
  const field = (name: string, value: string) => `<input type="hidden" name="${name}" value="${escaped(value)}">`;
  const form = (content: string) => `<form action="${PHONE_PAGE}">${content}</form>`;
  if (shown) {
    const choices = (shown.choices ?? []).map(
      ({ label, how }) => `<button name="how" value="${escaped(how)}">${escaped(label)}</button>`,
    );
    const content = `${form(field("code", text) + choices.join(""))}${form('<button class="quiet">Back</button>')}`;
    return simplePage({ lang: "en", ...shown, content });
  }
  const shelf = parts.flatMap((part) => part.shelf?.(home) ?? []);
  const scanner = `<label>What the code says<input name="code" required></label><button>Scan</button>`;
  const own = shelf.map(({ text: code, label }) => form(`${field("code", code)}<button>${escaped(label)}</button>`));
  return simplePage({
    lang: "en",
    title: "Phone",
    text: "Paste or drop a picture with a code here, or enter what it says.",
    content: `<p id="note" role="status"></p>${form(scanner)}<br>${own.join("<br>")}<script>${SCRIPT}</script>`,
  });
}

/** Only a browser can open every kind of picture; the code in it is looked for here. */
const SCRIPT = `
const note = document.querySelector("#note");
async function look(files) {
  const file = [...files].find((each) => each.type.startsWith("image/"));
  if (!file) return;
  note.textContent = "Looking at the picture…";
  try {
    const picture = await createImageBitmap(file);
    const canvas = new OffscreenCanvas(picture.width, picture.height);
    const pen = canvas.getContext("2d");
    pen.fillStyle = "white";
    pen.fillRect(0, 0, picture.width, picture.height);
    pen.drawImage(picture, 0, 0);
    const { data } = pen.getImageData(0, 0, picture.width, picture.height);
    const answer = await fetch("${PHONE_PAGE}/picture?width=" + picture.width + "&height=" + picture.height, { method: "POST", body: data });
    const { text } = await answer.json();
    if (text) location.search = "?" + new URLSearchParams({ code: text });
    else note.textContent = "There is no code in this picture that the phone can read.";
  } catch {
    note.textContent = "This picture can't be opened.";
  }
}
addEventListener("paste", (event) => void look(event.clipboardData.files));
addEventListener("dragover", (event) => event.preventDefault());
addEventListener("drop", (event) => { event.preventDefault(); void look(event.dataTransfer.files); });`;

async function readPicture(query: URLSearchParams, data: Buffer): Promise<Reply> {
  const [width, height] = [Number(query.get("width")), Number(query.get("height"))];
  if (width * height > MOST_PIXELS || data.length !== width * height * 4) return { status: 400, json: {} };
  const { decodeQR } = await import("qr/decode.js");
  try {
    return { status: 200, json: { text: decodeQR({ width, height, data }, { timeLimit: 5000 }) } };
  } catch {
    return { status: 200, json: { text: null } };
  }
}
