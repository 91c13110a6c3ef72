// A worker has no origin to name.
import pdfMake from "pdfmake/build/pdfmake.js";
import type { TDocumentDefinitions } from "pdfmake/interfaces.js";
import { toBase64 } from "#shared/base64.ts";

export type PdfOrder = {
  definition: TDocumentDefinitions;
  /** The address of each font, by its family. */
  fonts: Record<string, string>;
};

/** Texts are put on pages here, for a long meeting takes seconds. */
async function make({ definition, fonts }: PdfOrder): Promise<Uint8Array<ArrayBuffer>> {
  for (const [family, address] of Object.entries(fonts)) {
    const answer = await fetch(address);
    if (!answer.ok) throw new Error(`a font can't be read: ${answer.status}`);
    const data = new Uint8Array(await answer.arrayBuffer());
    const file = `${family}.ttf`;
    pdfMake.addVirtualFileSystem({ [file]: toBase64(data) });
    pdfMake.addFonts({ [family]: { normal: file, bold: file, italics: file, bolditalics: file } });
  }
  return new Uint8Array(await pdfMake.createPdf(definition).getBuffer());
}

addEventListener("message", ({ data }: MessageEvent<PdfOrder>) => {
  make(data).then(
    (bytes) => postMessage({ bytes }, { transfer: [bytes.buffer] }),
    (error: unknown) => postMessage({ error: String(error) }),
  );
});
