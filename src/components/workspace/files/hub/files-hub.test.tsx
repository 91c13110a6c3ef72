import { act, fireEvent, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { createLocalServerClient } from "#src/services/local-server/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useDeleteChooserStore } from "#src/stores/device-files/delete-chooser.ts";
import { tellTagsChanged } from "#src/stores/device-files/tags.ts";
import { eventStream } from "#sim/device/streamed.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { until } from "#test/support/until.ts";
import { FilesHub } from "./files-hub.tsx";

test.each([
  ["the user's files", "", "Nothing in here yet"],
  ["disks", "?view=disks", "No disk is plugged in."],
])("a device that can't say which folders it has doesn't look as if it had no %s", async (_, search, nothing) => {
  const { home } = await connectedPage();
  let isBroken = true;
  home.world.refuses = ({ path }) =>
    isBroken && path === "/api/v1/file/spaces" ? { status: 500, json: { code: 500 } } : undefined;
  await renderInRouter(<FilesHub />, `/workspace/files${search}`);
  const again = await screen.findByRole("button", { name: "Try again" });
  expect(screen.queryByText(nothing)).toBeNull();
  isBroken = false;
  await userEvent.click(again);
  await until(() => !screen.queryByRole("button", { name: "Try again" }));
});

test("from a folder that was renamed elsewhere, a press leads to the nearest one that is there", async () => {
  await connectedPage();
  await renderInRouter(<FilesHub />, "/workspace/files?path=%2Fdata%2Fuser%2FOld%2FDeep");
  await userEvent.click(await screen.findByRole("button", { name: "Open the folder above" }));
  await screen.findByRole("heading", { name: "My files" });
  await until(() => !screen.queryByRole("button", { name: "Open the folder above" }));
});

/** The page with two files, both of which are chosen. */
async function withBothChosen() {
  const { home } = await connectedPage();
  const files = ["Roof.txt", "Wall.txt"].map((filename) => ({ path: `/${filename}`, filename, size: 7 }));
  const asked: string[] = [];
  home.world.refuses = ({ path, method }) => {
    asked.push(`${method} ${path}`);
    if (path === "/api/v1/file/delete") return { status: 500, json: { code: 62_016 } };
    if (path !== "/api/v1/file/list") return undefined;
    return { status: 200, json: { code: 200, data: { content: files, total: 2 } } };
  };
  await renderInRouter(<FilesHub />, "/workspace/files");
  const list = () => screen.queryByRole("grid");
  await until(() => list()?.getAttribute("aria-rowcount") === "2");
  fireEvent.keyDown(list()!, { key: "a", ctrlKey: true });
  const bar = await screen.findByRole("toolbar", { name: "Selected files" });
  return { files, list, bar, asked };
}

test("what is chosen stays so while the device moves to another way, and while it is sought anew", async () => {
  const { bar } = await withBothChosen();
  const { result, targetSn } = useConnectionStore.getState();
  const change = (to: object) => act(async () => useConnectionStore.setState(to));
  const client = createLocalServerClient("127.0.0.1:1", result!.deviceSn);
  await change({ result: { ...result!, client } });
  await change({ result: null, phase: "reconnecting" });
  await change({ result, targetSn, phase: "connected" });
  expect(bar.isConnected).toBe(true);
});

test("what couldn't be deleted stays chosen, to be tried again", async () => {
  const { bar, list, asked } = await withBothChosen();
  onTestFinished(useDeleteChooserStore.subscribe(({ request }) => request?.onTrash()));
  fireEvent.keyDown(list()!, { key: "Delete" });
  // The list is read again once the device has refused.
  await until(() => /file\/delete.*file\/list/.test(asked.join(" ")));
  expect([bar.isConnected, bar.textContent]).toEqual([true, expect.stringContaining("2 of 2 selected")]);
});

test("files that lie apart are chosen by keyboard, and a key deletes only those", async () => {
  const { list, bar } = await withBothChosen();
  const now = () => [bar.textContent.match(/\d of 2/)?.[0], list()?.getAttribute("aria-activedescendant")?.at(-1)];
  const press = (key: string, ctrlKey = false) => {
    fireEvent.keyDown(list()!, { key, ctrlKey });
    return now();
  };
  expect(press("Home")).toEqual(["1 of 2", "0"]);
  expect(press("End", true)).toEqual(["1 of 2", "1"]);
  const asked: unknown[] = [];
  onTestFinished(useDeleteChooserStore.subscribe(({ request }) => request && asked.push(request)));
  press("Delete");
  await until(() => asked.length > 0);
  expect(JSON.stringify(asked)).toMatch(/^(?!.*Wall).*Roof/);
  expect(press(" ", true)).toEqual(["2 of 2", "1"]);
  expect(press("ArrowUp")).toEqual(["1 of 2", "0"]);
});

test("what is chosen stays so in another order, also while that is awaited", async () => {
  const { files, list, bar } = await withBothChosen();
  files.reverse();
  await userEvent.click(screen.getByRole("button", { name: "Name" }));
  // The file that has the keyboard is the second one now.
  await until(() => list()?.getAttribute("aria-activedescendant")?.endsWith("-1"));
  expect([bar.isConnected, bar.textContent]).toEqual([true, expect.stringContaining("2 of 2 selected")]);
});

test("the tag that what is chosen has just got is taken off again", async () => {
  const { list, asked } = await withBothChosen();
  await useConnectionStore.getState().result!.client.createFileTag({ name: "Taxes" });
  act(() => void tellTagsChanged());
  const press = async (method: string) => {
    fireEvent.keyDown(list()!, { key: "ContextMenu" });
    await userEvent.click(await screen.findByRole("menuitem", { name: "Tags" }));
    await userEvent.click((await screen.findAllByRole("menuitem", { name: /Taxes/ })).at(-1)!);
    await until(() => asked.filter((one) => one === `${method} /api/v1/file/tags/files`).length === 2);
  };
  await press("POST");
  await press("DELETE");
});

/** The page with more files than the device tells at once, all of which are chosen. */
async function withManyChosen(search = "", listPath = "/api/v1/file/list") {
  const { home } = await connectedPage();
  const files = Array.from({ length: 250 }, (_, at) => ({ path: `/${at}.jpg`, filename: `${at}.jpg`, size: 7 }));
  home.world.refuses = ({ path, body }) => {
    if (path === "/api/v1/file/delete") {
      files.splice(5, 10);
      return { status: 500, json: { code: 62_016 } };
    }
    if (path !== listPath) return undefined;
    const { index, size } = JSON.parse(String(body)) as { index: number; size: number };
    const content = files.slice((index - 1) * size, index * size);
    return { status: 200, json: { code: 200, data: { content, total: files.length } } };
  };
  await renderInRouter(<FilesHub />, `/workspace/files${search}`);
  const list = () => screen.queryByRole("grid");
  await until(() => list()?.getAttribute("aria-rowcount") === "250");
  fireEvent.keyDown(list()!, { key: "a", ctrlKey: true });
  await screen.findByText(/250 of 250/);
  return { files, list };
}

test.each([
  ["in a folder", "", "/api/v1/file/list"],
  ["with a tag", "?tag=3", "/api/v1/file/tags/files/list"],
])("of many files %s that were to be deleted, only those that are left stay chosen", async (_, search, listPath) => {
  const { list } = await withManyChosen(search, listPath);
  onTestFinished(useDeleteChooserStore.subscribe(({ request }) => request?.onTrash()));
  fireEvent.keyDown(list()!, { key: "Delete" });
  await screen.findByText(/240 of 240/);
});

test("a picture that is looked at stays while others change the folder", async () => {
  const { files, list } = await withManyChosen();
  fireEvent.keyDown(list()!, { key: "Home" });
  fireEvent.keyDown(list()!, { key: "Enter" });
  const first = await screen.findByRole("region", { name: "0.jpg" });
  fireEvent.keyDown(first, { key: "End" });
  const last = await screen.findByRole("region", { name: "249.jpg" });
  files.push({ path: "/new.jpg", filename: "new.jpg", size: 7 });
  fireEvent.focus(window);
  await until(() => list()?.getAttribute("aria-rowcount") === "251");
  fireEvent.keyDown(last, { key: "ArrowLeft" });
  await screen.findByRole("region", { name: "248.jpg" });
});

test("a search that brings only a part says so, also of what is selected in it", async () => {
  const { home } = await connectedPage();
  home.world.refuses = ({ path }) =>
    path === "/api/v1/file/search"
      ? eventStream(async function* () {
          for (const name of ["Bill 1.txt", "Bill 2.txt"])
            yield { event: "hit", data: { item: { path: `/${name}`, filename: name, size: 7 } } };
          yield { event: "done", data: { truncated: true } };
        })
      : undefined;
  await renderInRouter(<FilesHub />, "/workspace/files");
  const list = () => screen.queryByRole("grid");
  await userEvent.type(await screen.findByRole("textbox"), "bill");
  await screen.findByText("More than 2 found. Type more of the name.");
  fireEvent.keyDown(list()!, { key: "a", ctrlKey: true });
  await screen.findByText(/2 of 2\+ selected/);
});

test("a search doesn't go on listing what a deletion has taken before it failed", async () => {
  const { home } = await connectedPage();
  const files = ["Bill 1.txt", "Bill 2.txt"];
  home.world.refuses = ({ path }) => {
    if (path === "/api/v1/file/delete") {
      files.pop();
      return { status: 500, json: { code: 62_016 } };
    }
    if (path !== "/api/v1/file/search") return undefined;
    return eventStream(async function* () {
      for (const name of files) yield { event: "hit", data: { item: { path: `/${name}`, filename: name, size: 7 } } };
      yield { event: "done", data: {} };
    });
  };
  await renderInRouter(<FilesHub />, "/workspace/files");
  const list = () => screen.queryByRole("grid");
  await userEvent.type(await screen.findByRole("textbox"), "bill");
  await until(() => list()?.getAttribute("aria-rowcount") === "2");
  fireEvent.keyDown(list()!, { key: "a", ctrlKey: true });
  await screen.findByText(/2 of 2 selected/);
  onTestFinished(useDeleteChooserStore.subscribe(({ request }) => request?.onTrash()));
  fireEvent.keyDown(list()!, { key: "Delete" });
  await until(() => list()?.getAttribute("aria-rowcount") === "1");
  // What is left can be tried again.
  await screen.findByText(/1 of 1 selected/);
});
