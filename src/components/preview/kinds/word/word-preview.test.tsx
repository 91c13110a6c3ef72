import { cleanup, render, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import type { FindStatus } from "../../find/search.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { WordPreview } from "./word-preview.tsx";

test("the search in a document that has gone doesn't wait for it", async () => {
  const { client } = await clientForTest();
  onTestFinished(cleanup);
  const told: FindStatus[] = [];
  const find = {
    query: "",
    matches: [],
    active: undefined,
    report: ({ status }: { status: FindStatus }) => void told.push(status),
  };
  render(<WordPreview client={client} path="/gone.docx" filename="gone.docx" find={find} />);
  await waitFor(() => expect(told).toEqual(["error"]));
});
