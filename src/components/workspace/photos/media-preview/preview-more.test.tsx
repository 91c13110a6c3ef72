import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { LocalTaskStatus } from "#shared/device-files.ts";
import { mediaItem } from "#shared/media-item.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { PreviewMore } from "./preview-more.tsx";

test("a photo leaves the view only when it really lies in the other folder", async () => {
  const { client, files, answer, asked } = await clientForTest();
  await mkdir(join(files, "data/user/Album"), { recursive: true });
  await writeFile(join(files, "data/user/a.jpg"), "a");
  const item = mediaItem({ path: "/data/user/a.jpg", filename: "a.jpg", file_type: 1, size: 1 })!;
  const moved = vi.fn();
  render(<PreviewMore client={client} item={item} canSearch={false} onMoved={moved} />);
  const move = async () => {
    await userEvent.click(screen.getByRole("button", { name: "More" }));
    await userEvent.click(await screen.findByRole("menuitem", { name: "Move to a folder" }));
    const folder = await screen.findByRole("treeitem", { name: "Album" });
    await userEvent.click(folder.querySelector("[data-folder]")!);
    await userEvent.click(screen.getByRole("button", { name: "Move here" }));
  };
  // The device has jumped over it.
  answer("POST /api/v1/file/tasks", { id: 1, status: LocalTaskStatus.FinishJump });
  await move();
  await waitFor(() => expect(asked().at(-1)).toBe("POST /api/v1/file/detail"));
  await move();
  await waitFor(() => expect(moved).toHaveBeenCalled());
  expect(moved).toHaveBeenCalledTimes(1);
});
