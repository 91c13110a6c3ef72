import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { FileDetailDrawer } from "./file-detail-drawer.tsx";

test("a document that the device couldn't read says so, and can be given to it once more", async () => {
  const { client, device, files } = await clientForTest();
  await writeFile(join(files, "Letter.md"), "About the boiler.");
  device.failProcessing("document", "/Letter.md");
  const [letter] = (await client.getFileList("/")).content;
  render(<FileDetailDrawer item={letter!} client={client} onClose={() => {}} />);
  const content = () => screen.getByText("Content").parentElement?.textContent;
  await screen.findByText("Processing on your device");
  expect(content()).toBe("ContentDidn’t work");
  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  await waitFor(() => expect(content()).toBe("ContentDone"));
  expect(screen.queryByRole("button", { name: "Try again" })).toBeNull();
});
