export interface Size {
  width: number;
  height: number;
}

/** The limits are in pixels. A `type` that the encoder can't write comes out as PNG. */
export interface Scaling extends ImageEncodeOptions {
  maxShorterSide?: number;
  maxLongerSide?: number;
}

/** Width and height are those before the scaling. */
export interface ScaledPicture extends Size {
  picture: Blob;
}

/** Never larger than before. */
export function scaledSize({ width, height }: Size, { maxShorterSide = Infinity, maxLongerSide = Infinity }: Scaling): Size {
  const [shorter, longer] = [Math.min(width, height), Math.max(width, height)];
  const scaled = (side: number) =>
    Math.max(1, Math.floor(Math.min(side, (side * maxShorterSide) / shorter, (side * maxLongerSide) / longer)));
  return { width: scaled(width), height: scaled(height) };
}
