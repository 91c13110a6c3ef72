import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { ProducedFileRow } from "./produced-file-row.tsx";

afterEach(cleanup);

test.each([
  ["milliseconds", 1],
  ["seconds", 1000],
])("a file says how long ago it was made, on a device that counts in %s", (_, unit) => {
  const mtime = Math.floor((Date.now() - 3 * 3_600_000) / unit);
  render(<ProducedFileRow client={{} as LocalServerClient} file={{ path: "/a.txt", name: "a.txt", size: 0, mtime }} />);
  expect(screen.getByRole("button", { name: /a\.txt/ }).textContent).toMatch(/^a\.txt3 /);
});
