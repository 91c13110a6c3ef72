import { act, render, renderHook, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { clearSectionCache } from "#src/utils/section-cache.ts";
import { setRegion } from "#src/utils/session/index.ts";
import { useCreditResource } from "./use-credit-resource.ts";

const answers: ((figure: number | Error) => void)[] = [];
const read = () =>
  new Promise<number>((resolve, reject) => {
    answers.push((figure) => (typeof figure === "number" ? resolve(figure) : reject(figure)));
  });
const answer = async (at: number, figure: number | Error) => {
  await expect.poll(() => answers.length).toBeGreaterThan(at);
  await act(async () => answers[at]!(figure));
};

/** What each frame has shown. */
const frames: string[] = [];
function Figure() {
  const { data, failed, reload } = useCreditResource("figure", read);
  const shown = `${data ?? "none"}${failed ? " old" : ""}`;
  frames.push(shown);
  return (
    <button type="button" onClick={() => void reload()}>
      {shown}
    </button>
  );
}

afterEach(() => {
  answers.length = frames.length = 0;
  setRegion("Global");
  clearSectionCache();
});

test("no frame shows the figure of another region, also when its answer comes late", async () => {
  render(<Figure />);
  await answer(0, 640);
  await screen.findByText("640");
  act(() => screen.getByRole("button").click());
  await expect.poll(() => answers).toHaveLength(2);
  const before = frames.length;
  act(() => setRegion("CN"));
  await answer(1, 641);
  expect(screen.getByRole("button").textContent).toBe("none");
  await answer(2, 12);
  await screen.findByText("12");
  expect(new Set(frames.slice(before))).toEqual(new Set(["none", "12"]));
  act(() => setRegion("Global"));
  expect(screen.getByRole("button").textContent).toBe("640");
});

test("who has changed something hears how it stands, also when the window looks again meanwhile", async () => {
  const { result } = renderHook(() => useCreditResource("figure", read));
  await answer(0, 640);
  const asked = result.current.reload();
  await expect.poll(() => answers).toHaveLength(2);
  await act(async () => void result.current.reload());
  await answer(1, 640);
  await answer(2, 12);
  expect(await asked).toBe(12);
});

test("a failed read leaves the last figure, marked, until the computer is online again", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  render(<Figure />);
  await answer(0, 640);
  act(() => screen.getByRole("button").click());
  await answer(1, new Error("out of order"));
  await screen.findByText("640 old");
  // What comes together asks once.
  await new Promise((resolve) => setTimeout(resolve, 30));
  act(() => void window.dispatchEvent(new Event("online")));
  await answer(2, 639);
  await screen.findByText("639");
});
