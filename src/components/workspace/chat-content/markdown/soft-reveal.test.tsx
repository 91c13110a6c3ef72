import { cleanup, render, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { SoftRevealText } from "./soft-reveal.tsx";

afterEach(cleanup);

const shown = (text: string) => <SoftRevealText text={text} scope="a" structure="" active />;

test("new words fade in, and are one text with the others in the end", async () => {
  const { container, rerender } = render(shown("One"));
  const text = container.querySelector("span")!;
  expect(text.childElementCount).toBe(0);
  rerender(shown("One two"));
  expect(text.childElementCount).toBe(1);
  await waitFor(() => expect(text.childElementCount).toBe(0));
  expect(text.textContent).toBe("One two");

  let long = "One two";
  for (let word = 0; word < 60; word++) rerender(shown((long += ` ${word}`)));
  expect(text.textContent).toBe(long);
  expect(text.childElementCount).toBeLessThan(16);
});
