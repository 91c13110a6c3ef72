import koreanFont from "@expo-google-fonts/noto-sans-kr/400Regular/NotoSansKR_400Regular.ttf?url";
import chineseFont from "@expo-google-fonts/noto-sans-sc/400Regular/NotoSansSC_400Regular.ttf?url";
import {
  checkMeetingExportBudget,
  type MeetingExportModel,
  metadataLine,
  PNG_EXPORT_WIDTH,
} from "#src/utils/meetings/export/model.ts";
import { MeetingExportError } from "./export-error.ts";
import { linesOf } from "./lines.ts";

const FAMILIES = { "Noto Sans SC Export": chineseFont, "Noto Sans KR Export": koreanFont };
const CHINESE = /\p{Script=Han}/u;

/** The first font has each of its marks as wide as a character, which tears Latin words apart. */
function canvasFont(size: number, weight: number, text: string): string {
  const names = Object.keys(FAMILIES).map((family) => `"${family}"`);
  return `${weight} ${size}px ${[...(CHINESE.test(text) ? names : names.toReversed()), "sans-serif"].join()}`;
}

const [MARGIN, INSET] = [72, 28];
const [DARK, BODY, QUIET, PAPER, BOX] = ["#302E2D", "#4A4847", "#696766", "#FFFFFF", "#F6F5F2"];
/** Turned round, a line would run over its neighbours. */
const TURNS = /[\u200E\u200F\u202A-\u202E\u2066-\u2069]/g;

type Look = { size: number; lineHeight: number; weight?: number; color: string };

/** Writes texts below each other, or only finds out how much room they need. */
class Writer {
  readonly #context: CanvasRenderingContext2D;
  readonly #paints: boolean;
  y = MARGIN;

  constructor(context: CanvasRenderingContext2D, paints: boolean) {
    this.#context = context;
    this.#paints = paints;
  }

  write(text: string, x: number, maxWidth: number, { size, lineHeight, weight = 400, color }: Look): void {
    this.#context.font = canvasFont(size, weight, text);
    this.#context.fillStyle = color;
    this.#context.textBaseline = "top";
    const widthOf = (part: string) => this.#context.measureText(part).width;
    for (const line of linesOf(text.replace(TURNS, ""), maxWidth, widthOf)) {
      if (this.#paints) this.#context.fillText(line, x, this.y);
      this.y += lineHeight;
    }
  }
}

function draw(context: CanvasRenderingContext2D, model: MeetingExportModel, paints: boolean, height: number): number {
  const width = PNG_EXPORT_WIDTH - 2 * MARGIN;
  const { title, overview, sections, footer } = model;
  if (paints) {
    context.fillStyle = PAPER;
    context.fillRect(0, 0, PNG_EXPORT_WIDTH, height);
  }
  const writer = new Writer(context, paints);
  writer.write(title, MARGIN, width, { size: 34, lineHeight: 44, weight: 700, color: DARK });
  const metadata = metadataLine(model);
  if (metadata) writer.write(metadata, MARGIN, width, { size: 15, lineHeight: 26, color: QUIET });
  writer.y += 24;

  const top = writer.y;
  const overviewTexts = (on: Writer) => {
    on.y = top + INSET;
    const inner = width - 2 * INSET;
    on.write(overview.title, MARGIN + INSET, inner, { size: 18, lineHeight: 25, weight: 700, color: BODY });
    if (overview.headline) {
      on.y += 14;
      on.write(overview.headline, MARGIN + INSET, inner, { size: 23, lineHeight: 32, weight: 700, color: DARK });
    }
    if (overview.body) {
      on.y += 12;
      on.write(overview.body, MARGIN + INSET, inner, { size: 17, lineHeight: 28, color: BODY });
    }
    return on.y + INSET;
  };
  if (paints) {
    const bottom = overviewTexts(new Writer(context, false));
    context.fillStyle = BOX;
    context.beginPath();
    context.roundRect(MARGIN, top, width, bottom - top, 12);
    context.fill();
  }
  writer.y = overviewTexts(writer) + 12;

  for (const section of sections) {
    writer.y += 28;
    if (section.title)
      writer.write(section.title, MARGIN, width, { size: 18, lineHeight: 30, weight: 700, color: DARK });
    for (const [at, item] of section.items.entries()) {
      writer.y += 8;
      const begin = writer.y;
      writer.write(section.ordered ? `${at + 1}.` : "•", MARGIN, INSET, { size: 17, lineHeight: 28, color: QUIET });
      writer.y = begin;
      const [x, inner] = [MARGIN + INSET, width - INSET];
      writer.write(item.title, x, inner, { size: 17, lineHeight: 28, weight: 700, color: DARK });
      for (const detail of item.details) writer.write(detail, x, inner, { size: 16, lineHeight: 26, color: BODY });
      if (item.meta) writer.write(item.meta, x, inner, { size: 14, lineHeight: 23, color: QUIET });
    }
  }
  writer.y += 40;
  writer.write(footer, MARGIN, width, { size: 14, lineHeight: 22, color: QUIET });
  return Math.ceil(writer.y + MARGIN);
}

export async function renderPng(model: MeetingExportModel, signal: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
  const faces = Object.entries(FAMILIES).map(
    ([family, address]) => new FontFace(family, `url("${address}")`, { weight: "100 900", display: "block" }),
  );
  for (const face of faces) document.fonts.add(face);
  try {
    await Promise.all(faces.map((face) => face.load()));
    signal.throwIfAborted();
    const canvas = document.createElement("canvas");
    canvas.width = PNG_EXPORT_WIDTH;
    canvas.height = 1;
    const measuring = canvas.getContext("2d");
    if (!measuring) throw new MeetingExportError("render_failed");
    const height = draw(measuring, model, false, 0);
    const renderPixels = PNG_EXPORT_WIDTH * height;
    const reason = checkMeetingExportBudget(model, "png", { renderPixels, estimatedPeakBytes: renderPixels * 24 });
    if (reason) throw new MeetingExportError("budget_exceeded", reason);
    canvas.height = height;
    draw(canvas.getContext("2d") ?? measuring, model, true, height);
    const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/png"));
    signal.throwIfAborted();
    if (!picture) throw new MeetingExportError("render_failed");
    return new Uint8Array(await picture.arrayBuffer());
  } finally {
    for (const face of faces) document.fonts.delete(face);
  }
}
