import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { clientForTest } from "#test/support/device-client.ts";
import { FilePicker } from "./file-picker.tsx";
import { FolderPickerModal } from "./folder-picker-modal.tsx";

test("files are numbered as they are picked, and counted anew when one is dropped", async () => {
  const names = Array.from({ length: 21 }, (_, at) => `${String(at + 1).padStart(2, "0")}.txt`);
  const files = Object.fromEntries(names.map((name) => [`/data/user/${name}`, name]));
  const { client } = await clientForTest({ scenario: { name: "picker", turns: [], files } });
  onTestFinished(cleanup);
  const onAdd = vi.fn();
  render(
    <KitProvider>
      <FilePicker client={client} currentAgentId="main" title="Choose" onAdd={onAdd} onClose={() => {}} />
    </KitProvider>,
  );
  fireEvent.click(await screen.findByRole("button", { name: "My files" }));
  const row = (name: string) => screen.getByRole<HTMLButtonElement>("button", { name: new RegExp(`^${name}`) });
  await screen.findByRole("button", { name: /^01\.txt/ });
  const numbers = (...of: string[]) => of.map((name) => row(name).lastElementChild?.textContent);
  for (const name of ["03", "01", "02", "03"]) fireEvent.click(row(name));
  expect(numbers("01", "02", "03")).toEqual(["1", "2", ""]);
  for (const name of names.slice(2)) fireEvent.click(row(name.slice(0, 2)));
  expect([row("20").disabled, row("21").disabled]).toEqual([false, true]);
  fireEvent.click(row("01"));
  expect([row("21").disabled, ...numbers("02", "20")]).toEqual([false, "1", "19"]);
  fireEvent.click(screen.getByRole("button", { name: "Add 19" }));
  expect(onAdd.mock.calls).toEqual([[names.slice(1, 20).map((name) => `/data/user/${name}`)]]);
});

test("a folder that gets a file while it is read is still read to its end", async () => {
  const { client } = await clientForTest({
    scenario: { name: "picker", turns: [], files: { "/data/user/a.txt": "a" } },
  });
  onTestFinished(cleanup);
  const { content } = await client.getFileList("/data/user");
  let names = Array.from({ length: 1100 }, (_, at) => `${at + 1000}.txt`);
  client.getFileList = async (_folder, { index = 1, size = 1 } = {}) => {
    const page = names.slice((index - 1) * size, index * size);
    const answer = {
      total: names.length,
      content: page.map((name) => ({ ...content[0]!, filename: name, path: name })),
    };
    if (index === 1) names = ["0.txt", ...names];
    return answer;
  };
  render(
    <KitProvider>
      <FilePicker client={client} currentAgentId="main" title="Choose" onAdd={() => {}} onClose={() => {}} />
    </KitProvider>,
  );
  fireEvent.click(await screen.findByRole("button", { name: "My files" }));
  for (const last of ["1499.txt", "1998.txt"]) {
    await screen.findByText(last);
    fireEvent.click(screen.getByText(/^Show more/));
  }
  await screen.findByText("2099.txt");
});

test("as long as the device hasn't told its folders, nobody reads that there is nothing", async () => {
  const { client } = await clientForTest();
  onTestFinished(cleanup);
  const slow = { ...client, deviceSn: "MVTSLOW", getNasSpaces: () => new Promise<never>(() => {}) };
  render(
    <KitProvider>
      <FilePicker client={slow} currentAgentId="main" title="Choose" kind="image" onAdd={() => {}} onClose={() => {}} />
    </KitProvider>,
  );
  expect(screen.queryByText("Nothing found")).toBeNull();
});

test("folders that couldn't be read can be asked for again", async () => {
  const { client } = await clientForTest();
  onTestFinished(cleanup);
  let isAway = true;
  const away = {
    ...client,
    deviceSn: "MVTAWAY",
    getNasSpaces: (...options: Parameters<typeof client.getNasSpaces>) =>
      isAway ? Promise.reject(new Error("away")) : client.getNasSpaces(...options),
  };
  const choice = { title: "Choose", confirmLabel: "Move", onClose: () => {}, onPick: () => {} };
  render(
    <KitProvider>
      <FolderPickerModal open client={away} {...choice} />
    </KitProvider>,
  );
  const again = await screen.findByRole("button", { name: "Try again" });
  isAway = false;
  fireEvent.click(again);
  await screen.findByRole("treeitem", { name: "My files" });
});

test("a folder that is made on the way is chosen, and one that is there already isn't made again", async () => {
  const { client } = await clientForTest({
    scenario: { name: "picker", turns: [], files: { "/data/user/Trips/a.txt": "a" } },
  });
  onTestFinished(cleanup);
  const onPick = vi.fn();
  render(
    <KitProvider>
      <FolderPickerModal
        open
        client={client}
        title="Move"
        confirmLabel="Move here"
        onClose={() => {}}
        onPick={onPick}
      />
    </KitProvider>,
  );
  fireEvent.click(await screen.findByText("My files"));
  fireEvent.click(screen.getByRole("button", { name: "New folder" }));
  const name = screen.getByRole("textbox", { name: "Folder name" });
  const make = (text: string) => {
    fireEvent.change(name, { target: { value: text } });
    fireEvent.click(screen.getByRole("button", { name: "Create" }));
  };
  make("Trips");
  await screen.findByRole("alert");
  make("Norway ");
  await screen.findByRole("treeitem", { name: "Norway", selected: true });
  fireEvent.click(screen.getByRole("button", { name: "Move here" }));
  // Folded up, it can't be seen any more.
  fireEvent.click(screen.getByRole("button", { name: "My files", expanded: true }));
  await screen.findByRole("treeitem", { name: "My files", selected: true });
  fireEvent.click(screen.getByRole("button", { name: "Move here" }));
  expect(onPick.mock.calls).toEqual([["/data/user/Norway"], ["/data/user"]]);
});

test("a folder that is made slowly doesn't take the place of another that was chosen meanwhile", async () => {
  const { client } = await clientForTest({
    scenario: { name: "picker", turns: [], files: { "/data/user/Trips/a.txt": "a" } },
  });
  onTestFinished(cleanup);
  const { promise: isLetThrough, resolve: letThrough } = Promise.withResolvers<void>();
  const { createFolder } = client;
  const create = vi.fn(async (...folder: Parameters<typeof createFolder>) => {
    await isLetThrough;
    return createFolder(...folder);
  });
  client.createFolder = create;
  const choice = { title: "Move", confirmLabel: "Move here", onClose: () => {}, onPick: () => {} };
  render(
    <KitProvider>
      <FolderPickerModal open client={client} {...choice} />
    </KitProvider>,
  );
  fireEvent.click(await screen.findByText("My files"));
  fireEvent.click(screen.getByRole("button", { name: "New folder" }));
  fireEvent.change(screen.getByRole("textbox", { name: "Folder name" }), { target: { value: "Norway" } });
  fireEvent.click(screen.getByRole("button", { name: "Create" }));
  await expect.poll(() => create.mock.calls.length).toBe(1);
  fireEvent.click(await screen.findByText("Trips"));
  letThrough();
  await screen.findByRole("treeitem", { name: "Norway", selected: false });
  screen.getByRole("treeitem", { name: "Trips", selected: true });
});
