import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { GeneratedAppFrame } from "./app-frame.tsx";

afterEach(() => {
  cleanup();
  globalThis.desktop = undefined;
});

test("whoever points at something in an app still points when the app has loaded anew, and presses nothing there", async () => {
  const asked: boolean[] = [];
  globalThis.desktop = {
    generatedApps: { setPicking: (_src: string, isOn: boolean) => void asked.push(isOn) },
  } as never;
  const prepareSrc = async () => "about:blank#notes";
  const { rerender } = render(<GeneratedAppFrame title="Notes" prepareSrc={prepareSrc} isPicking />);
  const frame = await screen.findByTitle("Notes");
  asked.length = 0;
  fireEvent.load(frame);
  expect(asked).toEqual([true]);
  rerender(<GeneratedAppFrame title="Notes" prepareSrc={prepareSrc} />);
  asked.length = 0;
  fireEvent.load(frame);
  expect(asked).toEqual([]);
});

test("an app that waits for its user's answer doesn't count as one that hangs", async () => {
  type Members = NonNullable<NonNullable<typeof globalThis.desktop>["generatedApps"]>;
  type Hears<Name extends "onQuestion" | "onFrameLost"> = Parameters<NonNullable<Members[Name]>>[0];
  let ask: Hears<"onQuestion"> = () => {};
  let lose: Hears<"onFrameLost"> = () => {};
  const answers: unknown[] = [];
  globalThis.desktop = {
    generatedApps: {
      onQuestion: (hear: typeof ask) => void (ask = hear),
      onFrameLost: (hear: typeof lose) => void (lose = hear),
      answerQuestion: (...given: unknown[]) => void answers.push(given),
    },
  } as never;
  const src = "about:blank#notes";
  render(<GeneratedAppFrame title="Notes" prepareSrc={async () => src} />);
  await screen.findByTitle("Notes");
  act(() => ask({ src: "null", id: "1", question: { kind: "confirm", text: "Delete it?", value: "" } }));
  act(() => lose({ src, reason: "hangs" }));
  expect(screen.queryByRole("alert")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
  expect(answers).toEqual([["1", null]]);
  act(() => ask({ src: "null", id: "1", question: null }));
  expect(screen.queryByRole("alertdialog")).toBeNull();
  act(() => lose({ src, reason: "hangs" }));
  screen.getByRole("alert");
});
