/** When a thread's root folds, and when its head is pinned above the replies. */

/** The height of a folded root. */
export const HERO_SUMMARY_PX = 60;
const LEAST_SAVING_PX = 12;
const LEAST_REPLIES_PX = 320;
const LEAST_REPLIES_SHARE = 0.28;

/** Heights in pixels. */
export interface ThreadMeasures {
  /** What the thread has between header and composer. */
  viewport: number;
  content: number;
  /** Root, attachments and the heading of the replies. */
  head: number;
  /** The root alone, as it is drawn now. */
  hero: number;
}

function overflows({ viewport, content }: ThreadMeasures): boolean {
  return content - viewport > 1;
}

/** Only a head that leaves the replies enough room. */
export function canPinHead(measures: ThreadMeasures): boolean {
  const { viewport, head } = measures;
  return overflows(measures) && viewport - head >= Math.max(LEAST_REPLIES_PX, Math.round(LEAST_REPLIES_SHARE * viewport));
}

/** Folding is worth it when it saves room, and the head can be pinned afterwards. */
export function shouldCollapseHero(measures: ThreadMeasures): boolean {
  const saving = measures.hero - HERO_SUMMARY_PX;
  return saving > LEAST_SAVING_PX && canPinHead({ ...measures, head: measures.head - saving });
}
