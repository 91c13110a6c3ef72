import { Scope } from "#shared/scope.ts";
import {
  captureChatReadingAnchor,
  type ChatReadingAnchor,
  restoreChatReadingAnchor,
} from "#src/stores/chat/view-state/reading-anchor.ts";
import type { ChatScrollPosition } from "#src/stores/chat/view-state/scroll-memory.ts";
import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";
import { innerScrollableCanScroll, isDownwardScrollIntent, isUpwardScrollIntent, touchHeight } from "./intents.ts";

/** Nearer than this the view is at the end. */
const AT_END_PX = 2;
/** So long after its last event a movement of the reader's hand counts as over. */
const INPUT_END_MS = 150;
/** What the reader opens or closes has moved to its place by then. */
const FOLDED_MS = 400;
/** What is still missing above a saved place, such as formulas, mostly comes within this time. */
const LOADED_MS = 3000;

/** How much room is still taken by what folds away. */
const heightOfFolding = (scroller: HTMLElement): number =>
  [...scroller.querySelectorAll(".chat-fold-presence[inert]:not([inert] *)")].reduce(
    (height, fold) => height + fold.getBoundingClientRect().height,
    0,
  );

const INPUTS = ["wheel", "keydown", "pointerdown", "touchstart", "touchmove"] as const;

/**
 * Keeps the view of a conversation where its reader wants it: at the end while that grows, or still at a place. From
 * the first sign that the reader scrolls back nothing but the reader moves it.
 */
export class ReadingPlace {
  readonly life = new Scope();
  /** False while the list ends before the conversation does. */
  canFollow = true;
  /** Raised by all that the reader does here and by every jump. What comes late doesn't move the view after that. */
  moves = 0;
  #messages: readonly { id: string }[] = [];
  #messageIds: readonly string[] | undefined;
  readonly #scroller: HTMLElement;
  readonly #onChange: (isAway: boolean) => void;
  #isFollowing: boolean;
  #anchor: ChatReadingAnchor | null;
  /** The saved place isn't reached yet, or what is loaded above it may still push it away. */
  #isRestoring: boolean;
  #restoreEnd: ReturnType<typeof setTimeout> | undefined;
  /** A smooth scroll back to the end is under way. */
  #isReturning = false;
  /** The reader is scrolling back, or holds the scroll bar or a selection. */
  #isHeld = false;
  #inputEnd: ReturnType<typeof setTimeout> | undefined;
  #frame = 0;
  #touchedAt: number | undefined;
  #top = 0;
  /** Where the end was when the reader went towards it. An answer may have grown until they are there. */
  #seenEnd = Infinity;
  /** Of the whole conversation and of its view, when it was last settled. */
  #height = 0;
  #viewHeight = 0;

  /** `position` is where the conversation was left; `onChange` hears whether there is an end to come back to. */
  constructor(
    scroller: HTMLElement,
    { following = true, anchor = null }: Partial<ChatScrollPosition> = {},
    onChange: (isAway: boolean) => void,
  ) {
    this.#scroller = scroller;
    this.#onChange = onChange;
    this.#isFollowing = following || !anchor;
    this.#anchor = anchor;
    this.#isRestoring = !this.#isFollowing;
    this.#tellStyle();
    const { life } = this;
    const listeners = new AbortController();
    life.add(() => listeners.abort());
    life.add(() => clearTimeout(this.#inputEnd));
    life.add(() => cancelAnimationFrame(this.#frame));
    life.add(() => clearTimeout(this.#restoreEnd));
    const passive = { passive: true, signal: listeners.signal };
    for (const name of INPUTS) scroller.addEventListener(name, this.#onInput, passive);
    window.addEventListener("pointerup", this.#onRelease, passive);
    window.addEventListener("pointercancel", this.#onRelease, passive);
    scroller.addEventListener("click", this.#onClick, passive);
    scroller.addEventListener("scroll", this.#onScroll, passive);
    // The conversation may have grown on the way back.
    scroller.addEventListener("scrollend", this.#onScrollEnd, passive);
  }

  set messages(messages: readonly { id: string }[]) {
    if (messages === this.#messages) return;
    if (messages[0]?.id !== this.#messages[0]?.id) this.#seenEnd = Infinity;
    this.#messages = messages;
    this.#messageIds = undefined;
  }

  get isFollowing(): boolean {
    return this.#isFollowing;
  }

  get position(): ChatScrollPosition {
    return { following: this.#isFollowing, anchor: this.#isFollowing ? null : this.#anchor };
  }

  /** After every change of the layout. */
  settle(): void {
    const { clientHeight, scrollTop, scrollHeight } = this.#scroller;
    this.#height = scrollHeight;
    this.#viewHeight = clientHeight;
    if (clientHeight === 0 || this.#isReturning) return;
    if (this.#isFollowing) {
      if (this.#isHeld) return;
      if (this.#wouldLoseFocus()) this.stay();
      else this.#goToEnd();
    } else if (this.#isRestoring || scrollTop === this.#top) {
      this.#goToAnchor();
    } else {
      // The browser keeps what is read in place, and so does who folds something. Only where they didn't, it is done here.
      this.#top = scrollTop;
      this.#capture();
    }
    // What opens or arrives below the view makes an end to come back to, though nothing scrolls.
    if (!this.#isFollowing) this.#tell();
  }

  /** Goes to the end and stays there. */
  follow({ smooth = false } = {}): void {
    this.#letGo();
    const { scrollHeight, clientHeight } = this.#scroller;
    if (smooth && !prefersReducedMotion()) {
      this.#isReturning = true;
      // The way is as long as one can follow it with the eyes.
      this.#scroller.scrollTop = Math.max(this.#scroller.scrollTop, scrollHeight - 3 * clientHeight);
      this.#scroller.scrollTo({ top: scrollHeight, behavior: "smooth" });
    } else {
      this.#setFollowing(true);
      this.#goToEnd();
    }
  }

  /** Something else than the reader's hand has brought a message into view: there the view stays. */
  stay(): void {
    this.#letGo();
    this.#setFollowing(false);
    this.#capture();
  }

  #letGo(): void {
    this.moves++;
    clearTimeout(this.#inputEnd);
    this.#isHeld = this.#isReturning = this.#isRestoring = false;
  }

  readonly #onInput = (event: Event): void => {
    this.moves++;
    this.#isRestoring = false;
    const before = this.#touchedAt;
    if (event.type.startsWith("touch")) this.#touchedAt = touchHeight(event);
    if (event.type === "pointerdown" && event.target !== this.#scroller) {
      // Words that run away can't be selected.
      this.#isHeld = (event as PointerEvent).pointerType === "mouse";
      return;
    }
    if (isDownwardScrollIntent(event, before))
      this.#seenEnd = this.#scroller.scrollHeight - this.#scroller.clientHeight;
    if (!isUpwardScrollIntent(event, this.#scroller, before)) return;
    if (innerScrollableCanScroll(event.target, this.#scroller, "up")) return;
    this.#hold();
    if (event.type !== "pointerdown") this.#deferEnd();
  };

  /** Who opens something wants to read it, so it must not run away with the end. */
  readonly #onClick = ({ target }: Event): void => {
    if (!(target instanceof Element) || !target.closest("[aria-expanded]")) return;
    this.#hold();
    clearTimeout(this.#inputEnd);
    // It begins to move with the next frame, and a busy computer draws that late. Until then the view is still at the end.
    cancelAnimationFrame(this.#frame);
    this.#frame = requestAnimationFrame(() => {
      clearTimeout(this.#inputEnd);
      this.#inputEnd = setTimeout(() => (this.#frame = requestAnimationFrame(this.#onRelease)), FOLDED_MS);
    });
  };

  #hold(): void {
    this.#letGo();
    this.#seenEnd = Infinity;
    this.#isHeld = true;
    this.#setFollowing(false);
    this.#capture();
  }

  #deferEnd(after = INPUT_END_MS): void {
    clearTimeout(this.#inputEnd);
    this.#inputEnd = setTimeout(this.#onRelease, after);
  }

  readonly #onRelease = (): void => {
    if (!this.#isHeld) return;
    this.#isHeld = false;
    const selection = document.getSelection();
    const isSelecting = selection?.isCollapsed === false && this.#scroller.contains(selection.anchorNode);
    if (isSelecting && this.#isFollowing) this.stay();
    else if (this.#isAtEnd() && !isSelecting) this.#setFollowing(true);
    this.settle();
  };

  readonly #onScroll = (): void => {
    const { scrollTop, scrollHeight, clientHeight } = this.#scroller;
    const isUpward = scrollTop < this.#top - 0.5;
    // A view that grows and shrinks again at once, as above a composer, is moved by the browser.
    const isByReader = isUpward && this.#height === scrollHeight && this.#viewHeight === clientHeight;
    this.#top = scrollTop;
    const isAtEnd = this.#isAtEnd();
    if (this.#isRestoring) return;
    if (isAtEnd && !this.#isHeld) {
      this.#isReturning = false;
      this.#setFollowing(true);
    } else if (this.#isFollowing && isByReader && !isAtEnd) {
      // The keyboard's focus, a search in the page or a selection went back.
      this.#setFollowing(false);
    } else if (this.#isHeld && !this.#isFollowing) this.#deferEnd();
    if (!this.#isFollowing && !this.#isReturning) this.#capture();
    this.#tell();
  };

  readonly #onScrollEnd = (): void => {
    const hasArrived = this.#scroller.scrollTop >= this.#seenEnd - AT_END_PX && !this.#isHeld && this.canFollow;
    this.#seenEnd = Infinity;
    if (this.#isReturning || (hasArrived && !this.#isFollowing)) this.follow();
  };

  #setFollowing(isFollowing: boolean): void {
    const next = isFollowing && this.canFollow;
    if (next) this.#anchor = null;
    if (next === this.#isFollowing) return;
    this.#isFollowing = next;
    this.#tellStyle();
    this.#tell();
  }

  #tell(): void {
    this.#onChange(!this.#isFollowing && !this.#isReturning && !this.#isAtEnd());
  }

  /** At the end the browser must not hold what is read. */
  #tellStyle(): void {
    this.#scroller.toggleAttribute("data-following", this.#isFollowing);
  }

  #isAtEnd(): boolean {
    const { scrollTop, scrollHeight, clientHeight } = this.#scroller;
    return scrollHeight - clientHeight - scrollTop <= AT_END_PX;
  }

  #goToEnd(): void {
    this.#scroller.scrollTop = this.#end();
    this.#top = this.#scroller.scrollTop;
  }

  #end(): number {
    const { scrollTop, scrollHeight, clientHeight } = this.#scroller;
    const folding = heightOfFolding(this.#scroller);
    // Further than to where the end will be the view would only go to come back.
    return folding > 0 ? Math.max(scrollTop, scrollHeight - folding - clientHeight) : scrollHeight - clientHeight;
  }

  /** Whether what the keyboard has come to is in view, and would run out of it with the end. */
  #wouldLoseFocus(): boolean {
    const focused = document.activeElement;
    if (!focused || focused === this.#scroller || !this.#scroller.contains(focused)) return false;
    if (!focused.matches(":focus-visible")) return false;
    const top = focused.getBoundingClientRect().top - this.#scroller.getBoundingClientRect().top;
    return top >= 0 && top < this.#end() - this.#scroller.scrollTop;
  }

  #goToAnchor(): void {
    if (!this.#anchor) return this.#capture();
    const { scrollTop: before } = this.#scroller;
    const outcome = restoreChatReadingAnchor(this.#scroller, this.#anchor);
    this.#top = this.#scroller.scrollTop;
    if (outcome === "missing") {
      this.#isRestoring = false;
      this.#capture();
    } else if (this.#isRestoring && (this.#top !== before || !this.#restoreEnd)) {
      clearTimeout(this.#restoreEnd);
      this.#restoreEnd = setTimeout(this.#onRestored, LOADED_MS);
    }
  }

  readonly #onRestored = (): void => {
    if (!this.#isRestoring) return;
    this.#isRestoring = false;
    if (this.#isAtEnd()) this.#setFollowing(true);
    else this.#capture();
  };

  #capture(): void {
    if (this.#isRestoring) return;
    this.#messageIds ??= this.#messages.map(({ id }) => id);
    this.#anchor = captureChatReadingAnchor(this.#scroller, this.#messageIds) ?? this.#anchor;
  }
}
