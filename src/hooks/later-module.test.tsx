import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { laterComponent } from "./later-module.ts";

afterEach(cleanup);

test("what couldn't be loaded ahead is loaded with its first use", async () => {
  let isOffline = true;
  const Page = laterComponent(async () => {
    if (isOffline) throw new TypeError("Failed to fetch");
    return () => "the page";
  });
  await expect(Page.load()).rejects.toThrow("Failed to fetch");
  isOffline = false;
  render(<Page />);
  await screen.findByText("the page");
});
