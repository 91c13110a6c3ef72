import { render, screen } from "@testing-library/react";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { DocumentPanels } from "./document-panels.tsx";
import { EMPTY_WORKSPACE, openDocument, updateDocument } from "./workspace-state.ts";

test("a document that is opened again shows what has changed in its file, although that is as long as before", async () => {
  const { client, files } = await clientForTest();
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  useConnectionStore.setState({ phase: "connected", result: connectionTo(client.deviceSn, client) });
  const opened = openDocument(EMPTY_WORKSPACE, "/plan.txt", { size: 11 });
  const panels = (contentVersion: number) => (
    <DocumentPanels
      {...updateDocument(opened, "/plan.txt", { contentVersion })}
      saveReadingPosition={() => {}}
      conversationId={null}
    />
  );
  await writeFile(join(files, "plan.txt"), "Leave at 8.");
  const { rerender } = render(panels(1));
  await screen.findByText("Leave at 8.");
  await writeFile(join(files, "plan.txt"), "Leave at 9.");
  rerender(panels(2));
  expect(await screen.findByText("Leave at 9.")).toBeTruthy();
});
