import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test, vi } from "vitest";
import { EMPTY_EXCLUSIONS } from "#shared/memory/exclusions.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { ExcludedTitlesPage } from "./titles-page.tsx";

test("several words typed at once are left out one by one, and what fails stays in the field", async () => {
  const memory = usePortableMemoryStore.getState();
  const added: string[] = [];
  const changeExclusion = async (_: string, __: string, word: string) => {
    if (word === "Diary") throw new Error("away");
    added.push(word);
    return {};
  };
  const getExclusions = async () => ({ ...EMPTY_EXCLUSIONS, titleTerms: [...added], forcedTitleTerms: [] });
  vi.stubGlobal("desktop", { portableMemory: { getExclusions, changeExclusion } });
  usePortableMemoryStore.setState({ snapshot: { accountId: "ann" } as never });
  onTestFinished(() => {
    cleanup();
    vi.unstubAllGlobals();
    usePortableMemoryStore.setState(memory, true);
  });
  render(<ExcludedTitlesPage />);
  const field = await screen.findByRole<HTMLInputElement>("textbox", { name: "A word in the title" });
  await userEvent.type(field, "bank, Online Banking、 Diary; tax{Enter}");
  await expect.poll(() => field.value).toBe("Diary, tax");
  expect(added).toEqual(["bank", "Online Banking"]);
});
