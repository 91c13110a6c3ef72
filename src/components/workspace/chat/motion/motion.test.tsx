import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { FoldPresence } from "./fold.tsx";
import { FOLD_MOTION_END, FOLD_MOTION_START, transitionFoldHeight } from "./fold-transition.ts";
import { pauseNativeAnchoring, scrollParentOf } from "./scroll-anchoring.ts";
import { promote, receive, type ThinkingPlayback } from "./thinking-playback.ts";

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/** The playback after these lines came, each as "line:text"; they belong to one growing thought. */
function played(...lines: string[]): ThinkingPlayback | undefined {
  let playback: ThinkingPlayback | undefined;
  let source = "";
  for (const line of lines) {
    const [key = "", text = ""] = line.split(":");
    source += text;
    playback = receive(playback, { key, text }, "s", source, "moving", true, 0);
  }
  return playback;
}
const shown = ({ displayed, pending }: ThinkingPlayback) => [displayed, ...pending].map(({ text }) => text).join(" ");

test("each line of a thought can be read; of those that wait the newest counts", () => {
  const playback = played("a:A", "a:AA", "b:B", "c:C", "d:D")!;
  expect(shown(playback)).toBe("AA B D");
  expect(shown(played("a:A", "b:B", "c:C", "b:BB")!)).toBe("A BB C");
  const next = promote(playback, 1000);
  expect([shown(next), shown(promote(next, 2000))]).toEqual(["B D", "D"]);
  const resting = promote(promote(promote(playback, 1), 2), 3);
  expect([
    resting.deadline,
    shown(receive(resting, { key: "e", text: "E" }, "s", undefined, "moving", true, 9)),
  ]).toEqual([undefined, "E"]);
});

test("a line that shrinks, another thought or stillness begins anew", () => {
  const playback = played("a:AA", "b:B")!;
  const then = (text: string, scope: string, source: string, enabled = true) =>
    shown(receive(playback, { key: "b", text }, scope, source, "moving", enabled, 0));
  expect([then("BB", "s", "AABB"), then("X", "s", "AAB"), then("B", "t", "AAB"), then("B", "s", "other")]).toEqual([
    "AA BB",
    "X",
    "B",
    "B",
  ]);
  const still = receive(undefined, { key: "a", text: "A" }, "s", "A", "still", false, 0);
  expect(receive(still, { key: "a", text: "A" }, "s", "A", "still", false, 5)).toBe(still);
});

test("two folds that move at once leave the scroller's own anchoring as it was", () => {
  const scroller = document.createElement("div");
  scroller.style.setProperty("overflow-anchor", "auto", "important");
  const anchoring = () => [scroller.style.overflowAnchor, scroller.style.getPropertyPriority("overflow-anchor")];
  pauseNativeAnchoring(scroller);
  vi.advanceTimersByTime(300);
  pauseNativeAnchoring(scroller);
  vi.advanceTimersByTime(399);
  expect(anchoring()).toEqual(["none", ""]);
  vi.advanceTimersByTime(1);
  expect(anchoring()).toEqual(["auto", "important"]);
});

test("the chat scrolls, not the window of a tool group", () => {
  document.body.innerHTML = `<main style="overflow-y:auto"><div data-tool-group-window style="overflow-y:auto"><p></p></div></main>`;
  onTestFinished(() => document.body.replaceChildren());
  expect(scrollParentOf(document.querySelector("p")!)).toBe(document.querySelector("main"));
});

function foldOf(height: number) {
  const [element, content] = [document.createElement("div"), document.createElement("div")];
  element.append(content);
  document.body.append(element);
  onTestFinished(() => element.remove());
  const told: string[] = [];
  for (const event of [FOLD_MOTION_START, FOLD_MOTION_END])
    element.addEventListener(event, () => told.push(event.replace("morvane:fold-", "")));
  vi.spyOn(content, "getBoundingClientRect").mockReturnValue({ height } as DOMRect);
  const move = (open: boolean, reduced = false) =>
    transitionFoldHeight(element, content, open, reduced, () => told.push(element.dataset["foldPhase"] ?? ""));
  return { element, told, move };
}

test("a fold ends once: with its transition, after its time, at once when nothing may move, or not at all", () => {
  const { element, told, move } = foldOf(80);
  move(true);
  expect([element.style.height, element.dataset["foldPhase"]]).toEqual(["80px", "opening"]);
  vi.advanceTimersByTime(339);
  expect(told.splice(0)).toEqual(["start"]);
  vi.advanceTimersByTime(1);
  expect([told.splice(0), element.style.height]).toEqual([["open", "end"], ""]);

  move(false);
  element.dispatchEvent(Object.assign(new Event("transitionend"), { propertyName: "opacity" }));
  element.dispatchEvent(Object.assign(new Event("transitionend"), { propertyName: "height" }));
  vi.advanceTimersByTime(1000);
  expect(told.splice(0)).toEqual(["start", "closed", "end"]);

  move(true, true);
  expect(told.splice(0)).toEqual(["start", "open", "end"]);

  const cancel = move(false);
  cancel();
  cancel();
  vi.advanceTimersByTime(1000);
  expect([told, element.dataset["foldPhase"]]).toEqual([["start", "end"], "closing"]);
});

test("what is folded away leaves the page, but not before it is closed, and hands the focus on", async () => {
  const heading = { current: null as HTMLButtonElement | null };
  const page = (open: boolean) => (
    <>
      <button ref={heading}>Steps</button>
      <FoldPresence open={open} returnFocusRef={heading}>
        <button>Inside</button>
      </FoldPresence>
    </>
  );
  const { rerender } = render(page(false));
  expect(screen.queryByText("Inside")).toBeNull();
  await act(async () => rerender(page(true)));
  screen.getByText("Inside").focus();
  await act(async () => rerender(page(false)));
  expect([document.activeElement, screen.getByText("Inside").closest("[inert]") !== null]).toEqual([
    heading.current,
    true,
  ]);
  act(() => void vi.advanceTimersByTime(340));
  expect(screen.queryByText("Inside")).toBeNull();
});
