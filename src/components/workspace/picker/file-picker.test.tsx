import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { clientForTest } from "#test/support/device-client.ts";
import { FilePicker } from "./file-picker.tsx";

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
