import { expect, test } from "vitest";
import { type Section, type SectionChange, SectionChangedError, withChange } from "#src/stores/agent-texts/sections.ts";
import { SectionsEditor, writtenSections } from "./sections-editor.ts";

const house = { title: "House", body: "Two floors" };
const bins = { title: "Bins", body: "Tuesday" };

/** An agent with its memory, to which each save comes when it is let through. */
function agentWith(...memory: Section[]) {
  const agent = { memory: memory as readonly Section[], saves: 0, hold: undefined as Promise<unknown> | undefined };
  const save = async (change: SectionChange) => {
    agent.saves++;
    await agent.hold;
    agent.memory = withChange(agent.memory, change);
    return agent.memory;
  };
  const editor = new SectionsEditor(save, String);
  editor.show(agent.memory);
  const cards = () => editor.store.getState().cards;
  const idOf = (title: string) => cards().find(({ stored, edit }) => (stored ?? edit?.text)?.title === title)?.id ?? 0;
  const write = (title: string, body: string) => {
    editor.begin(idOf(title));
    editor.write(idOf(title), { body });
  };
  return { agent, editor, cards, idOf, write };
}

test("what is written while a save is under way is saved after it, and everything then is there", async () => {
  const { agent, editor, idOf, write } = agentWith(house, bins);
  const { promise, resolve } = Promise.withResolvers<void>();
  agent.hold = promise;
  write("House", "Three floors");
  const first = [editor.done(idOf("House")), editor.done(idOf("House"))];
  write("House", "Three floors and a cellar");
  write("Bins", "Wednesday");
  editor.add();
  const leaving = editor.saveAll();
  resolve();
  expect([await Promise.all(first), await leaving, editor.isDirty]).toEqual([[true, true], true, false]);
  expect(agent.memory).toEqual([
    { title: "House", body: "Three floors and a cellar" },
    { title: "Bins", body: "Wednesday" },
  ]);
});

test("an edit stays with its section while the agent changes the list", async () => {
  const { agent, editor, idOf, write, cards } = agentWith(house, bins);
  write("Bins", "Wednesday");
  const { id } = cards()[1]!;
  agent.memory = [{ title: "New", body: "News" }, { ...bins, body: "Tuesday\nPaper on the first" }, house];
  editor.show(agent.memory);
  expect(cards().map((card) => [card.id === id, card.edit?.text.body])).toEqual([
    [false, undefined],
    [true, "Wednesday"],
    [false, undefined],
  ]);
  await editor.done(idOf("Bins"));
  expect(agent.memory[1]).toEqual({ title: "Bins", body: "Wednesday\nPaper on the first" });
  // Gone altogether, it still has the words that somebody is writing.
  write("House", "Mine");
  editor.show([]);
  expect(cards().map(({ stored, edit }) => [stored, edit?.text.body])).toEqual([[undefined, "Mine"]]);
});

test("a save that fails keeps the edit open, and an edit without a change sends nothing", async () => {
  const { agent, editor, write, cards } = agentWith(house);
  agent.hold = Promise.reject(new Error("away"));
  write("House", "Mine");
  expect([await editor.saveAll(), cards()[0]?.error, cards()[0]?.edit?.text.body]).toEqual([
    false,
    "Error: away",
    "Mine",
  ]);
  write("House", house.body);
  editor.add();
  expect([await editor.saveAll(), agent.saves, cards().length]).toEqual([true, 1, 1]);
});

test("a section that the agent has written on in while the user was asked isn't deleted", async () => {
  const { agent, editor, cards } = agentWith(house, bins);
  const [asked] = cards();
  agent.memory = [{ ...house, body: "Two floors and a cellar" }, bins];
  editor.show(agent.memory);
  await expect(editor.remove(asked!)).rejects.toThrow(SectionChangedError);
  await editor.remove(cards()[0]!);
  expect([agent.memory, cards().map(({ stored }) => stored)]).toEqual([[bins], [bins]]);
});

test("an edit that a page has left goes on in its section, wherever that stands by now", () => {
  const { editor, write } = agentWith(house, bins);
  write("Bins", "Wednesday");
  editor.add();
  editor.write(editor.store.getState().cards.at(-1)!.id, { title: "Garden" });
  const left = JSON.parse(JSON.stringify(editor.written)) as unknown;
  const next = new SectionsEditor(async () => [], String, writtenSections(left));
  next.show([bins, house]);
  expect(next.store.getState().cards.map(({ stored, edit }) => [stored?.title, edit?.text])).toEqual([
    ["Bins", { title: "Bins", body: "Wednesday" }],
    ["House", undefined],
    [undefined, { title: "Garden", body: "" }],
  ]);
});
