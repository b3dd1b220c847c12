/** How a magnified picture moves along one axis. Lengths are pixels; 0 is the picture centred. */

/** Within this share of either side, the pointer pans all the way. */
const POINTER_MARGIN_RATIO = 0.12;
const WHEEL_RATIO = 0.5;
const ANIMATION_SMOOTHING = 0.18;
const ANIMATION_EPSILON = 0.5;

export interface Pan {
  /** Where the picture is drawn. */
  readonly translate: number;
  readonly target: number;
  /** What the pointer alone asked for last. The wheel adds the difference to the target, and later moves keep it. */
  readonly pointerValue: number;
}

export const CENTRED: Pan = { translate: 0, target: 0, pointerValue: 0 };

/** Twice, and a tall picture as many times as it is taller than wide. */
export function imageScaleOf(naturalWidth: number, naturalHeight: number): number {
  return Math.max(2, (naturalHeight || 1) / (naturalWidth || 1));
}

/** How far the picture may move to either side before its edge would come in. */
export function panLimit(magnifiedSize: number, containerSize: number): number {
  return Math.max(0, (magnifiedSize - containerSize) / 2);
}

/** From -1 near the start of the container to 1 near its end. */
export function normalizePointer(position: number, size: number): number {
  const margin = size * POINTER_MARGIN_RATIO;
  return within(1, (2 * (position - margin)) / Math.max(1, size - 2 * margin) - 1);
}

export function afterPointerMove(pan: Pan, normalized: number, limit: number): Pan {
  const offset = pan.target - pan.pointerValue;
  const pointerValue = -normalized * (limit + Math.abs(offset));
  return limit ? { ...pan, pointerValue, target: within(limit, pointerValue + offset) } : CENTRED;
}

export function afterWheel(pan: Pan, delta: number, limit: number): Pan {
  const translate = within(limit, pan.translate - WHEEL_RATIO * delta);
  return limit ? { ...pan, translate, target: translate } : CENTRED;
}

export function afterFrame(pan: Pan): Pan {
  const distance = pan.target - pan.translate;
  const hasArrived = Math.abs(distance) <= ANIMATION_EPSILON;
  return { ...pan, translate: hasArrived ? pan.target : pan.translate + ANIMATION_SMOOTHING * distance };
}

function within(limit: number, value: number): number {
  return Math.max(-limit, Math.min(limit, value));
}
