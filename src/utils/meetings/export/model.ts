/** What is exported of a meeting, in any format. It holds nothing but texts that the user sees. */
export type MeetingExportItem = { title: string; details: string[]; meta?: string | undefined };
export type MeetingExportSection = { id: string; title: string; ordered: boolean; items: MeetingExportItem[] };
export type MeetingExportModel = {
  title: string;
  metadata: { createdDate: string; duration: string; generatedBy?: string };
  overview: { title: string; headline?: string; body: string };
  sections: MeetingExportSection[];
  footer: string;
  /** The name of its file, without the ending. */
  filenameBase: string;
};

export const EXPORT_FORMATS = ["pdf", "png", "md", "txt"] as const;
export type MeetingExportFormat = (typeof EXPORT_FORMATS)[number];
export const MIME_TYPES: Record<MeetingExportFormat, string> = {
  pdf: "application/pdf",
  png: "image/png",
  md: "text/markdown",
  txt: "text/plain",
};

export const meetingExportMetadataParts = ({ metadata }: MeetingExportModel): string[] =>
  [metadata.createdDate, metadata.duration, metadata.generatedBy ?? ""].filter(Boolean);
export const metadataLine = (model: MeetingExportModel): string => meetingExportMetadataParts(model).join(" · ");

/** Every text in the order in which it is read. */
export const modelTextValues = ({ title, metadata, overview, sections, footer }: MeetingExportModel): string[] => [
  title,
  metadata.createdDate,
  metadata.duration,
  metadata.generatedBy ?? "",
  overview.title,
  overview.headline ?? "",
  overview.body,
  ...sections.flatMap((section) => [
    section.title,
    ...section.items.flatMap((item) => [item.title, ...item.details, item.meta ?? ""]),
  ]),
  footer,
];

export type ExportReason =
  | "input_blocks"
  | "input_characters"
  | "render_pixels"
  | "estimated_memory"
  | "encoded_bytes"
  | "delivery_bytes";

const MB = 1024 * 1024;
const TEXT = { blocks: 400_000, characters: 10_000_000, pixels: Infinity, memory: 512 * MB, bytes: 20 * MB };
/** What one export may take, so that no meeting is too much for the page. */
const EXPORT_BUDGETS = {
  md: TEXT,
  txt: TEXT,
  pdf: { blocks: 100_000, characters: 3_000_000, pixels: Infinity, memory: 512 * MB, bytes: 100 * MB },
  // Browsers draw nothing that is higher than 32,767 pixels.
  png: { blocks: 20_000, characters: 200_000, pixels: 32_000_000, memory: 800 * MB, bytes: 100 * MB },
};
export const PNG_EXPORT_WIDTH = 1080;
const [PDF_LOGICAL_WIDTH, PDF_WRAP, PNG_WRAP] = [595, 72, 58];

const wrappedLines = (text: string, most: number): number =>
  text ? text.split("\n").reduce((lines, line) => lines + Math.max(1, Math.ceil(line.length / most)), 0) : 0;

const charactersOf = (model: MeetingExportModel) => modelTextValues(model).reduce((sum, text) => sum + text.length, 0);

/** How much a format would take, before anything is drawn. */
export function estimateMeetingExportRender(
  model: MeetingExportModel,
  format: MeetingExportFormat,
): { renderPixels: number; estimatedPeakBytes: number } {
  const characters = charactersOf(model);
  if (format === "md" || format === "txt") return { renderPixels: 0, estimatedPeakBytes: characters * 32 };
  const isPng = format === "png";
  const lines = (text = "") => wrappedLines(text, isPng ? PNG_WRAP : PDF_WRAP);
  const { title, overview, sections } = model;
  let height = 360 + 38 * lines(title) + 34 * lines(overview.headline) + 30 * lines(overview.body);
  for (const { items } of sections) {
    height += 70;
    for (const item of items) {
      height += 28 + 30 * lines(item.title) + 24 * lines(item.meta);
      for (const detail of item.details) height += 27 * lines(detail);
    }
  }
  const renderPixels = (isPng ? PNG_EXPORT_WIDTH : PDF_LOGICAL_WIDTH) * Math.max(1, height);
  return { renderPixels, estimatedPeakBytes: isPng ? renderPixels * 24 : 24 * MB + characters * 8 };
}

type Measured = {
  blockCount: number;
  characterCount: number;
  renderPixels: number;
  estimatedPeakBytes: number;
  encodedBytes: number;
  deliveryBytes: number;
};

/** The first thing of which there would be too much; undefined when all is well. */
export function checkMeetingExportBudget(
  model: MeetingExportModel,
  format: MeetingExportFormat,
  known: Partial<Measured> = {},
): ExportReason | undefined {
  const budget = EXPORT_BUDGETS[format];
  const measured: Measured = {
    blockCount: model.sections.reduce((sum, { items }) => sum + 1 + items.length, 2),
    characterCount: charactersOf(model),
    ...estimateMeetingExportRender(model, format),
    encodedBytes: 0,
    deliveryBytes: 0,
    ...known,
  };
  const limits: [value: number, limit: number, reason: ExportReason][] = [
    [measured.blockCount, budget.blocks, "input_blocks"],
    [measured.characterCount, budget.characters, "input_characters"],
    [measured.renderPixels, budget.pixels, "render_pixels"],
    [measured.estimatedPeakBytes, budget.memory, "estimated_memory"],
    [measured.encodedBytes, budget.bytes, "encoded_bytes"],
    [measured.deliveryBytes, budget.bytes, "delivery_bytes"],
  ];
  return limits.find(([value, limit]) => value > limit)?.[2];
}
