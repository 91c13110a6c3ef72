import { cleanup, fireEvent, render, screen } from "@testing-library/react";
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
