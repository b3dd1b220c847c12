/** Pictures of chosen files that a page can't show as they are. Each is a PNG data URL; a file that is broken rejects. */

/** A sheet of paper, large enough for a tile on a dense screen. */
const SHEET = { width: 420, height: 594, margin: 24, lineHeight: 18 };
const LINES_ON_SHEET = Math.floor((SHEET.height - 2 * SHEET.margin) / SHEET.lineHeight);
const LETTERS_IN_LINE = 48;
/** More than a sheet holds, so that a huge log is not read whole. */
const TEXT_BYTES = 16_384;

/** The first page, fitted into a sheet. A file that asks for a password rejects too. */
export async function generatePdfImage(file: Blob): Promise<string> {
  const { getDocument, GlobalWorkerOptions } = await import('pdfjs-dist');
  GlobalWorkerOptions.workerSrc = new URL('assets/pdf.worker.min.mjs', document.baseURI).href;
  // The content policy admits no WebAssembly.
  const loading = getDocument({ data: await file.arrayBuffer(), useWasm: false });
  try {
    const page = await (await loading.promise).getPage(1);
    const { width, height } = page.getViewport({ scale: 1 });
    const viewport = page.getViewport({ scale: Math.min(SHEET.width / width, SHEET.height / height) });
    const canvas = createCanvas(viewport);
    // Drawing for the screen waits for frames, and a hidden window gets none.
    await page.render({ canvas, viewport, intent: 'print' }).promise;
    return canvas.toDataURL();
  } finally {
    await loading.destroy();
  }
}

/** The first lines, black on a white sheet. */
export async function generateTxtFilePreviewImage(file: Blob): Promise<string> {
  const lines = linesOnSheet(await file.slice(0, TEXT_BYTES).text());
  const canvas = createCanvas(SHEET);
  const pen = canvas.getContext('2d')!;
  pen.fillStyle = 'white';
  pen.fillRect(0, 0, SHEET.width, SHEET.height);
  pen.fillStyle = 'black';
  pen.font = '13px monospace';
  pen.textBaseline = 'top';
  for (const [index, line] of lines.entries()) {
    pen.fillText(line, SHEET.margin, SHEET.margin + index * SHEET.lineHeight, SHEET.width - 2 * SHEET.margin);
  }
  return canvas.toDataURL();
}

function linesOnSheet(text: string): string[] {
  const piece = new RegExp(`.{1,${LETTERS_IN_LINE}}`, 'gu');
  const lines = text.replaceAll('\t', '  ').split(/\r\n?|\n/, LINES_ON_SHEET);
  return lines.flatMap((line) => line.match(piece) ?? '').slice(0, LINES_ON_SHEET);
}

function createCanvas({ width, height }: { width: number; height: number }): HTMLCanvasElement {
  return Object.assign(document.createElement('canvas'), { width: Math.ceil(width), height: Math.ceil(height) });
}
