import { waitFor } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { handoffReconnectFocus } from "./reconnect-focus.ts";

test("after an outage the page has the focus, not its first button, whose name would then stand beside it", async () => {
  const main = Object.assign(document.createElement("main"), { tabIndex: -1 });
  main.innerHTML = '<button aria-label="Back"></button>';
  document.body.append(main);
  onTestFinished(() => main.remove());
  handoffReconnectFocus();
  await waitFor(() => expect(document.activeElement).toBe(main));
});
