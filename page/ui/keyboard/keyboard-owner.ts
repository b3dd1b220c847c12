import { ApplicationRef, DOCUMENT, DestroyRef, Injectable, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { fromEvent } from 'rxjs';
import { Overlays } from '../overlays/overlays';
import { ComposingPlace } from './composing-place';
import { edits, endsWriting, isCharacter, isInTextEntry, isLeading, TEXT, writes } from './keys';
import { type ShortcutHandler, ShortcutRank, Shortcuts } from './shortcuts';
import { StrayClicks } from './stray-clicks';

/** What does its work when it is pressed. */
const CONTROL = 'button, label, [type="checkbox"], [type="radio"], [role="button"], [role="link"]';
const DIALOG = '[role="dialog"]';
const PAUSE_MS = 1000;

/** A part of the page that can have the keyboard. It says when, and takes nothing by itself. */
export interface FocusTarget {
  readonly place: Element;
  /** One writes here: a click beside everything leads back to it. */
  readonly isText?: boolean;
  /** It is in use, and the keyboard may be there. */
  isOpen: () => boolean;
  take: () => void;
  /** Words that are begun here belong to the text in use. */
  leadsToText?: () => boolean;
  /** Shows what an input method composes elsewhere for this text, or nothing. */
  preview?: (signs: string) => void;
  /** Writes them at its caret, without the keyboard. */
  insert?: (signs: string) => void;
  /** Hears where in its place the keyboard has come to, or null when that is elsewhere. */
  follow?: (focused: HTMLElement | null) => void;
}

/** Who has the keyboard, or had it last. */
interface Seat {
  element?: HTMLElement;
  isText?: boolean;
  /** What it lies in, which outlasts its removal. */
  path: readonly EventTarget[];
  /** Somebody else has taken it away, and the person has chosen no other yet. */
  isWithdrawn?: boolean;
}

/**
 * Says what a press, a key and a lost focus mean, for the whole page. One rule stands behind them: the keyboard belongs to whoever
 * had it last by a key, on purpose, or as a text that was pressed; when that is no longer in use, to what lies around it, and then to
 * others. Where else the browser puts it counts for nothing. So words go on where they were begun.
 */
@Injectable({ providedIn: 'root' })
export class KeyboardOwner {
  private readonly application = inject(ApplicationRef);
  private readonly document = inject(DOCUMENT);
  private readonly overlays = inject(Overlays);

  private readonly targets = new Set<FocusTarget>();
  private readonly shortcuts = new Shortcuts();
  /** One in the page and one in each dialog, so that what closes uncovers the former. */
  private readonly seats = new WeakMap<Element, Seat>();
  /** The text that the person's last press or key went to. */
  private text: Element | null = null;
  /** On a clock that nobody can set. */
  private wroteAt = -Infinity;
  /** How often the person has pressed, dropped or written anything so far, but for the steps of a command. */
  private deeds = 0;
  private isPressing = false;
  private isComposing = false;
  /** Stands while the last press was one on Enter, and knows when that has brought up a text. */
  private entered?: { textAt?: number };
  /**
   * The page's root has `data-by-mouse` from a press of the mouse until a key that leads somewhere. Meanwhile the styles draw no
   * ring around what has the focus, and a blank presses no button.
   */
  private readonly rootData = this.document.documentElement.dataset;
  /** For whoever writes with an input method. */
  private composingPlace?: ComposingPlace;

  constructor() {
    const listen = <Type extends keyof DocumentEventMap>(
      type: Type,
      rule: (event: DocumentEventMap[Type]) => void,
      capture = true,
    ) => fromEvent<DocumentEventMap[Type]>(this.document, type, { capture }).pipe(takeUntilDestroyed()).subscribe(rule);

    // A press hits once. Only a text takes the keyboard by it; from anything else it comes back when the press has ended.
    const strayClicks = new StrayClicks(this.overlays);
    for (const type of ['mousedown', 'click', 'dblclick'] as const) listen(type, (event) => strayClicks.drop(event));
    for (const type of ['mousedown', 'drop'] as const) listen(type, ({ target }) => this.countDeed(target));
    listen('input', (event) => this.heedWords(event));
    listen('pointerdown', () => this.beginPress());
    listen('mousedown', (event) => keepFromControls(event), false);
    for (const type of ['pointerup', 'pointercancel'] as const) listen(type, () => this.endPress());
    listen('click', (event) => this.goOnAt(event));

    // A key goes to whoever has the keyboard by now. What writes nothing there may be a shortcut.
    listen('keydown', (event) => this.aim(event));
    listen('keydown', (event) => this.offer(event), false);
    listen('compositionstart', () => {
      this.isComposing = true;
      this.composingPlace ??= new ComposingPlace(() => this.previewer);
    });
    listen('compositionend', () => (this.isComposing = false));
    // With the copy, a selection has served.
    listen('copy', () => setTimeout(() => this.settle(true)));

    // A keyboard that is lost to nobody, or to an embedded page, comes back. Whoever takes it on purpose has it by the end of the task.
    listen('focusin', (event) => this.follow(event));
    listen('focusout', ({ relatedTarget }) => relatedTarget || this.isPressing || setTimeout(() => this.settle()));
    this.overlays.closed$.pipe(takeUntilDestroyed()).subscribe(() => this.settle());
  }

  addTarget(target: FocusTarget, owner = inject(DestroyRef)): void {
    this.targets.add(target);
    owner.onDestroy(() => this.targets.delete(target));
  }

  /** Offers keys to a handler, the latest of a rank first. The first that takes one is the last to hear of it. */
  addShortcut(rank: ShortcutRank, handler: ShortcutHandler, owner = inject(DestroyRef)): void {
    this.shortcuts.add(rank, handler, owner);
  }

  /** The target has come into use. What has the keyboard there already keeps it, and so does another text in which one writes. */
  enter({ place }: FocusTarget): void {
    const layer = layerOf(place);
    const seat = this.seats.get(layer);
    const isWriting = !!this.text && this.text === this.document.activeElement;
    const isTaken = seat?.isWithdrawn || seat?.path.includes(place) || (isWriting && layer.contains(this.text));
    if (place.isConnected && !isTaken) this.seats.set(layer, { path: [place] });
    this.settle();
  }

  /** The person is done with what has the keyboard. Whoever is next has it at once. */
  leave(): void {
    this.giveUpSeat();
    this.settle();
  }

  /** Somebody else takes away what the person is using on the page, or in the place's dialog. Whatever they type next was meant for that alone. */
  withdraw(place: Element = this.document.body): void {
    this.seats.set(layerOf(place), { path: [], isWithdrawn: true });
  }

  /**
   * The person has given a command, and the keyboard may follow it. Where that is answered late, the claim tells whether it still
   * may: whoever has pressed or typed anything since goes on there.
   */
  claim(): () => boolean {
    this.release();
    return this.untouched();
  }

  /** The same for whoever waits without a command, and leaves the keyboard where it is. */
  untouched(): () => boolean {
    const { deeds } = this;
    return () => deeds === this.deeds;
  }

  /** The person has gone elsewhere by what is not on the page, such as a notification. Nothing that they have waited for may follow. */
  goElsewhere(): void {
    this.deeds++;
    this.release();
  }

  /**
   * Whatever takes the keyboard without having been pressed asks this. When somebody else takes a text away under the person's
   * hands (a chat is deleted, a thread's root goes), the rest of the sentence reaches nobody until they press elsewhere.
   */
  mayMove(): boolean {
    return !this.seat.isWithdrawn && (!this.text || this.text.isConnected);
  }

  /** Puts words that were composed elsewhere into their text before this returns. */
  endWords(): void {
    if (!this.composingPlace?.hasSigns) return;
    // Without the keyboard, they need no key that leads there.
    (this.document.activeElement as HTMLElement).blur();
    this.composingPlace.sendOn();
  }

  /** A text comes up that was written earlier. When an Enter has led there, one that follows at once wasn't meant to send it. */
  bringUpDraft(): void {
    if (this.entered) this.entered.textAt = performance.now();
  }

  /** Settles once the person has paused in their writing. A dialog that comes by itself would take their next letters. */
  async pause(): Promise<void> {
    while (performance.now() - this.wroteAt < PAUSE_MS) await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }

  /** Settles once no press lasts. The one that brings the window back comes a moment after the window's focus. */
  async pressEnded(): Promise<void> {
    for (let frame = 0; frame < 3 || this.isPressing; frame++) await new Promise(requestAnimationFrame);
  }

  private countDeed(target: EventTarget | null): void {
    if (!this.isStep(target)) this.deeds++;
  }

  /** What one does in a dialog or popover is a part of the command that is given there. What one writes to somebody in it isn't. */
  private isStep(target: EventTarget | null): boolean {
    const { body } = this.document;
    const isInChat = [...this.targets].some(({ isText, place }) => isText && place.contains(target as Node | null));
    // Some popovers leave the page beneath within reach.
    const isBeside = target !== body && !(target as Element).closest('.cdk-overlay-container');
    return !!this.overlays.getTop() && !isInChat && !isBeside;
  }

  private release(): void {
    this.seat.isWithdrawn = false;
    this.text = null;
    this.wroteAt = -Infinity;
  }

  private beginPress(): void {
    this.composingPlace?.sendOn();
    this.isPressing = true;
    this.entered = undefined;
    this.rootData['byMouse'] = '';
    if (this.isComposing) this.endComposing();
  }

  /** An input method writes an open syllable once more wherever the press leads, unless its text has lost the keyboard first. */
  private endComposing(): void {
    this.isComposing = false;
    const text = this.document.activeElement as HTMLElement;
    text.blur();
    text.focus({ preventScroll: true });
  }

  /** The text has the keyboard again before the next key: an input method needs it there. Marked words may be copied first. */
  private endPress(): void {
    this.isPressing = false;
    setTimeout(() => {
      if (!this.isSelecting()) this.settle(true);
      else if (this.isAstray) this.composingPlace?.open(this.document.activeElement as HTMLElement);
    });
  }

  /** Whoever presses something in a place that is in use goes on there, and not where the keyboard was before. */
  private goOnAt(event: Event): void {
    const path = event.composedPath();
    this.seat.isWithdrawn = false;
    this.text = textAt(event.target);
    const isNew = ({ place, isOpen }: FocusTarget) => path.includes(place) && !this.seat.path.includes(place) && isOpen();
    if (![...this.targets].some(isNew)) return;
    const isHeld = !this.isAstray;
    this.seats.set(this.layer, { path });
    if (isHeld) this.settle();
  }

  /**
   * A key is meant for what the last press has opened, even if it comes before that is drawn, and one that works on a text for
   * that text, if nobody has the keyboard. The browser has aimed it at what had the keyboard until then.
   */
  private aim(event: KeyboardEvent): void {
    if (!event.repeat && !/^(Shift|Control|Alt|Meta)/.test(event.key)) this.countDeed(event.target);
    if (event.isComposing || (event.key === ' ' && this.composingPlace?.hasSigns)) {
      // Enter and Escape, too, choose among an input method's signs, and nobody else hears of them. A blank leads to the next word.
      event.stopImmediatePropagation();
      this.wroteAt = performance.now();
      return;
    }
    const before = this.document.activeElement;
    this.application.tick();
    // By when it was pressed: a busy page hears of that late.
    const isSecondHalf = event.key === 'Enter' && event.timeStamp - (this.entered?.textAt ?? -Infinity) < PAUSE_MS;
    if (!event.repeat) this.entered = event.key === 'Enter' ? {} : undefined;
    // Composed words come first, or a key that leads elsewhere would take them along.
    if (writes(event) || edits(event) || (isLeading(event) && this.composingPlace?.hasSigns)) this.composingPlace?.sendOn();
    if (writes(event)) this.writeOn(event);
    else if (edits(event)) this.settle(true);
    // A shortcut leads only where somebody takes it.
    if (isLeading(event) && event.key.length > 1) delete this.rootData['byMouse'];
    const now = this.document.activeElement;
    if (isSecondHalf && textAt(now)) return drop(event);
    if (now && now !== before) return sendOn(event, now);
    if (endsWriting(event)) return this.release();
    this.noteWriting(event.target);
  }

  /** Dictated words, and signs from the system's own picker, come without a key. */
  private heedWords({ target }: Event): void {
    if (target !== this.document.activeElement) return;
    this.countDeed(target);
    this.noteWriting(target);
  }

  private noteWriting(target: EventTarget | null): void {
    const text = textAt(target);
    if (text) [this.text, this.wroteAt] = [text, performance.now()];
  }

  /**
   * Words go on in the text. They don't choose in what a click has opened, where the next blank would press a button, and nothing
   * but a text has a use for them: only a blank presses the button that has the keyboard, if a key has led there.
   */
  private writeOn(event: KeyboardEvent): void {
    const isByMouse = 'byMouse' in this.rootData;
    const top = this.overlays.getTop();
    const isAnswerable = this.seat.isText || this.seat.element?.matches('[role="alertdialog"]');
    if (isByMouse && top?.kind === 'popover' && !isAnswerable) void top.dismiss();
    this.settle(true);
    const { element, isText } = this.seat;
    if (isText) return;
    if (event.key !== ' ' || !element?.matches(CONTROL)) this.reader?.take();
    else if (isByMouse) event.preventDefault();
  }

  /** What writes nothing, and what nobody has handled where it happened, may be a shortcut. */
  private offer(event: KeyboardEvent): void {
    if (event.defaultPrevented || (isCharacter(event) && isInTextEntry(event))) return;
    if (!this.shortcuts.offer(event, this.overlays.getTop() && ShortcutRank.Overlay)) return this.loseWords(event);
    event.preventDefault();
    delete this.rootData['byMouse'];
    this.release();
  }

  /** Where there is no text, words are lost whole: no blank between them, and no Enter after them, finds a button to press. */
  private loseWords(event: KeyboardEvent): void {
    const isLost = isCharacter(event) && event.key !== ' ' && this.document.activeElement === event.target;
    if (isLost && this.seat.element?.matches(CONTROL) && this.overlays.getTop()?.kind !== 'popover') this.giveUpSeat();
  }

  private giveUpSeat(): void {
    const { element, path } = this.seat;
    this.seats.set(this.layer, { path });
    element?.blur();
  }

  private follow(event: FocusEvent): void {
    const [path, element] = [event.composedPath(), event.target as HTMLElement];
    const [focused] = path as HTMLElement[];
    const [layer, isText] = [layerOf(element), focused.matches(TEXT)];
    // The frame of a dialog only stands in for what it holds.
    if (element === layer || (this.isPressing && !isText)) return;
    this.seats.set(layer, { element, isText, path });
    // Beneath a dialog all stays as it was.
    for (const { place, follow } of this.targets) if (layer.contains(place)) follow?.(path.includes(place) ? focused : null);
    if (isText) this.composingPlace?.sendOn();
    else this.composingPlace?.open(element);
  }

  /**
   * Brings the keyboard to whom it belongs. Words that are marked keep it from there, until they have served or others are written.
   * For words only a text has it: in a row, a blank would press a button.
   */
  private settle(isForWords = false): void {
    if (this.isPressing || !this.isAstray || !this.mayMove() || (!isForWords && this.isSelecting())) return;
    const { element, isText, path } = this.seat;
    if (element && (isText || !isForWords) && this.isInUse(element)) element.focus({ preventScroll: true });
    if (!this.isAstray) return;
    const open = [...this.targets].filter((target) => target.isOpen() && this.layer.contains(target.place));
    const fit = open.filter((target) => target.isText || !isForWords);
    (innermost(fit, path) ?? fit.at(0))?.take();
  }

  /** The text that words go to from where the keyboard is. */
  private get reader(): FocusTarget | undefined {
    const { path } = this.seat;
    const texts = [...this.targets].filter(({ isText, isOpen }) => isText && isOpen());
    const isPassedOn = [...this.targets].some(({ place, leadsToText }) => path.includes(place) && leadsToText?.());
    return innermost(texts, path) ?? (isPassedOn ? texts.at(0) : undefined);
  }

  /** Shows what is composed where the keyboard is: the text that it is meant for, or else the place itself. */
  private get previewer(): FocusTarget | undefined {
    return this.reader ?? [...this.targets].find(({ place, preview }) => preview && this.seat.path.includes(place));
  }

  private isInUse(element: Element): boolean {
    const around = [...this.targets].filter(({ place }) => place.contains(element));
    return around.length === 0 || around.some(({ isOpen }) => isOpen());
  }

  private get isAstray(): boolean {
    return this.document.activeElement !== this.seat.element;
  }

  /** Somebody marks words that can't be changed, to copy them. */
  private isSelecting(): boolean {
    const { isCollapsed, anchorNode } = this.document.getSelection()!;
    const place = anchorNode?.parentElement;
    return !isCollapsed && !!place && !textAt(place) && this.isInUse(place);
  }

  /** The page, or the dialog on top of it. */
  private get layer(): Element {
    return [...this.document.querySelectorAll(DIALOG)].at(-1) ?? this.document.body;
  }

  private get seat(): Seat {
    return this.seats.get(this.layer) ?? { path: [] };
  }
}

/** Of two places that lie around a button, the inner one has its words. */
function innermost(targets: readonly FocusTarget[], path: readonly EventTarget[]): FocusTarget | undefined {
  return path.flatMap((element) => targets.filter(({ place }) => place === element)).at(0);
}

function layerOf(element: Element): Element {
  return element.closest(DIALOG) ?? element.ownerDocument.body;
}

function textAt(target: EventTarget | null): Element | null {
  return target instanceof Element ? target.closest(TEXT) : null;
}

function drop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

function sendOn(event: KeyboardEvent, target: Element): void {
  event.stopImmediatePropagation();
  if (!target.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
}

/**
 * The mouse presses a control, and the keyboard stays in the text where one writes: there the next blank would press the
 * control again. A press on anything else may begin a selection, and one on a link may drag it away.
 */
function keepFromControls(event: MouseEvent): void {
  const target = event.target instanceof Element && event.target.closest(`${CONTROL}, ${TEXT}, a`);
  if (target && target.matches(CONTROL)) event.preventDefault();
}
