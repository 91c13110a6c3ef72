import { waitAtMost } from "#shared/within-time.ts";
import type { WindowModel } from "../common/window-model.ts";
import type { PageChannel } from "./page-channel.ts";
import { evaluate, type PageCommand } from "./page-command.ts";
import type { Parameters } from "./protocol.ts";

/** A page that says nothing for this long won't make way for the next by itself. */
const PATIENCE_WITH_OLD_PAGE = 3000;
/** A page that paints nothing is ready all the same. */
const PATIENCE_WITH_PAINT = 1000;
/** A first page that hangs or breaks doesn't keep its window hidden for ever: its user couldn't even close it. */
const PATIENCE_WITH_FIRST_PAGE = 20_000;

type Navigating = { frameId: string; disposition?: string; navigationType?: string };
type Frame = { id: string; url: string; urlFragment?: string; unreachableUrl?: string };

/** Where a window's page goes, by the host's order or by its own wish, and whether it arrives. */
export class Navigation {
  readonly #window: WindowModel;
  readonly #command: PageCommand;
  readonly #mayNavigate: (address: string) => boolean;
  #channel: PageChannel | undefined;
  /** The address that the host itself asked for; only a page's own wishes are questioned. */
  #ordered: string | undefined;
  #leaving = false;
  #failed = false;
  #crashed = false;
  /** Set while the host itself ends the page's process. */
  #whenEnded: (() => void) | undefined;
  #arrivals: ((arrived: boolean) => void)[] = [];

  constructor(window: WindowModel, first: string, command: PageCommand, mayNavigate: (address: string) => boolean) {
    this.#window = window;
    this.#ordered = first;
    this.#command = command;
    this.#mayNavigate = mayNavigate;
  }

  /** The address to show again after the page was lost. */
  get address(): string | undefined {
    return this.#ordered ?? this.#channel?.address;
  }

  begins(channel: PageChannel): void {
    this.#channel = channel;
    setTimeout(() => this.#window.painted(), PATIENCE_WITH_FIRST_PAGE).unref();
  }

  /** The browser is gone, and the page with it. */
  lost(): void {
    this.#ordered = this.address;
    this.#channel = undefined;
    this.arrive(false);
  }

  arrive(arrived: boolean): void {
    for (const resolve of this.#arrivals.splice(0)) resolve(arrived);
  }

  async load(address: string): Promise<boolean> {
    this.#ordered = address;
    const arrived = new Promise<boolean>((resolve) => this.#arrivals.push(resolve));
    if (withoutHash(address) === withoutHash(this.#channel?.address ?? "")) {
      // Navigating there would only move within the document that stands.
      await evaluate(this.#command, `history.replaceState(null, "", ${JSON.stringify(address)})`);
      await this.#command("Page.reload");
      return arrived;
    }
    const { errorText } = await this.#command<{ errorText?: string }>("Page.navigate", { url: address });
    return errorText === undefined && arrived;
  }

  /** Orders the page that stands once more. What it gives back loads it, as soon as the window stands. */
  orderAgain(): () => Promise<void> {
    const address = this.address;
    this.#ordered = address;
    return async () => {
      // Its first page is still on the way. Reloading would take the empty one in its place, for ever.
      if (!this.#channel?.address) return;
      await Promise.all([this.#command("Page.reload"), this.#crashed || this.#replaceHanging(address)]);
    };
  }

  async #replaceHanging(address: string | undefined): Promise<void> {
    const answer = evaluate(this.#command, "true").catch(() => {});
    if ((await waitAtMost(PATIENCE_WITH_OLD_PAGE, answer, "late")) !== "late") return;
    // The next page would have to wait for this one, in the same process.
    await this.#endProcess();
    this.#ordered = address;
    await this.#command("Page.reload");
  }

  async #endProcess(): Promise<void> {
    const { promise: ended, resolve } = Promise.withResolvers<void>();
    this.#whenEnded = resolve;
    // While something is loading the browser refuses.
    this.#command("Page.stopLoading").catch(() => {});
    // Nobody is left to answer, so only a refusal comes back.
    await Promise.race([ended, this.#command("Page.crash")]).finally(() => (this.#whenEnded = undefined));
  }

  mayLoad(address: string): boolean {
    // Of a page that has crashed nothing is left but its address, which its user may load again.
    const wanted = this.#crashed ? this.address : this.#ordered;
    const ordered = wanted !== undefined && withoutHash(wanted) === withoutHash(address);
    this.#ordered = undefined;
    if (!ordered && !this.#mayNavigate(address)) return false;
    this.#window.navigates(address, false);
    return true;
  }

  /** An unload that leads nowhere is the user closing the window. */
  mayUnload(wantsToStay: boolean): boolean {
    const leaving = this.#leaving;
    this.#leaving = false;
    if (!leaving) return this.#window.mayClose(wantsToStay);
    // Before the host's own wishes the page was asked already.
    return this.#ordered !== undefined || !wantsToStay || this.#window.overridesStay();
  }

  happened(method: string, params: Parameters): void {
    const isOurs = params["frameId"] === this.#channel?.frame;
    switch (method) {
      case "Page.frameRequestedNavigation":
      case "Page.frameStartedNavigating":
        if (isOurs && isLeaving(params as Navigating)) this.#leaving = true;
        return;
      case "Page.frameStoppedLoading":
        // Also the end of a way that was refused.
        if (isOurs) this.#leaving = false;
        return;
      case "Page.frameNavigated":
        this.#navigated(params["frame"] as Frame);
        return;
      case "Page.navigatedWithinDocument":
        if (isOurs) this.#moved(params["url"] as string);
        return;
      case "Page.loadEventFired":
        this.#loaded();
        return;
      case "Page.lifecycleEvent":
        if (isOurs && params["name"] === "firstContentfulPaint") this.#window.painted();
        return;
      case "Inspector.targetCrashed":
        this.#crashed = true;
        this.arrive(false);
        if (this.#whenEnded) this.#whenEnded();
        else this.#window.pageLost("crashed");
        return;
      default:
    }
  }

  #navigated({ id, url, urlFragment = "", unreachableUrl }: Frame): void {
    if (id !== this.#channel?.frame) return;
    this.#leaving = false;
    this.#crashed = false;
    this.#failed = unreachableUrl !== undefined;
    this.#channel.address = (unreachableUrl ?? url) + urlFragment;
    if (unreachableUrl === undefined) return;
    this.#window.loadFailed(unreachableUrl, "the page can't be reached");
    this.arrive(false);
  }

  #moved(address: string): void {
    if (this.#channel) this.#channel.address = address;
    this.#window.navigates(address, true);
  }

  #loaded(): void {
    if (this.#failed || !this.#channel) return;
    this.#window.loaded(this.#channel.address);
    this.arrive(true);
    setTimeout(() => this.#window.painted(), PATIENCE_WITH_PAINT).unref();
  }
}

const isLeaving = ({ disposition = "currentTab", navigationType = "" }: Navigating): boolean =>
  disposition === "currentTab" && !/samedocument/i.test(navigationType);

const withoutHash = (address: string): string => address.split("#", 1)[0] ?? "";
