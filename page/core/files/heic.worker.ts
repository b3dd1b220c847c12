/** Turns the HEIC bytes that it is sent into another format; see heic.ts. Answers null when they can't be decoded. */

interface HeifImage {
  get_width(): number;
  get_height(): number;
  display(target: ImageData, done: (pixels: ImageData | null) => void): void;
}

/** The decoder's build in plain JavaScript: the content policy admits no WebAssembly. */
declare const libheif: () => { HeifDecoder: new () => { decode(bytes: Uint8Array): HeifImage[] } };

onmessage = ({ data }: MessageEvent<{ bytes: ArrayBuffer; format: ImageEncodeOptions; decoderUrl: string }>) => {
  importScripts(data.decoderUrl);
  convert(new Uint8Array(data.bytes), data.format).then(
    (picture) => postMessage(picture),
    () => postMessage(null),
  );
};

async function convert(bytes: Uint8Array, format: ImageEncodeOptions): Promise<Blob | null> {
  const [image] = new (libheif().HeifDecoder)().decode(bytes);
  const canvas = new OffscreenCanvas(image.get_width(), image.get_height());
  const pixels = await new Promise<ImageData | null>((resolve) =>
    image.display(new ImageData(canvas.width, canvas.height), resolve),
  );
  if (!pixels) return null;
  canvas.getContext('2d')!.putImageData(pixels, 0, 0);
  return canvas.convertToBlob(format);
}
