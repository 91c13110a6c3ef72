import { expect, test } from "vitest";
import { chatPage } from "./support/chat-page.ts";

const agents = [{ id: "main", name: "Tolv", isMain: true }];
const gas = { agent: "main", id: "morvane:u1:main:gas", title: "Gas", turns: [] };

test("a cloud service that refuses every token has a page that says so, and everybody stays signed in", async () => {
  const { home, page, composer } = await chatPage({ agents, turns: [{ steps: [{ say: "Good morning." }] }] });
  const refused = { status: 401, json: { code: 401, message: "unauthorized" } };
  home.world.refuses = ({ path }) =>
    /^\/(v1\/api\/notifications|agent\/v1\/api\/connectors)/.test(path) ? refused : undefined;
  await page.reload();
  await page.getByRole("button", { name: /^Notifications/ }).click();
  await page.getByText("Couldn’t load your notifications.").waitFor();
  await page.keyboard.press("Escape");
  await page.evaluate(() => void (location.hash = "#/workspace/chat?settings=connectors"));
  await page.getByRole("button", { name: "Try again" }).first().waitFor();
  await page.keyboard.press("Escape");
  await composer.fill("Hello");
  await composer.press("Enter");
  await page.getByText("Good morning.").waitFor();
  expect(await page.getByText("Please sign in again").count()).toBe(0);
});

test("what is done although a gateway has given up on it is told as done, and happens once", async () => {
  const { home, page } = await chatPage({ agents, sessions: [gas] });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
  const choose = (name: string) => page.getByRole("menuitem", { name, exact: true }).click();
  const made = /\/(run|album)$/;
  home.world.retold = ({ method, path }, reply) =>
    method === "PATCH" || method === "DELETE" || (method === "POST" && made.test(path)) ? { status: 504 } : reply;

  const chat = (title: string) => page.getByRole("button", { name: title, exact: true });
  await chat("Gas").click({ button: "right" });
  await choose("Rename");
  await page.keyboard.type("Heating");
  // The device itself is asked how the chat is called.
  const asked = home.world.journal.next(({ method, path }) => method === "GET" && path.endsWith("gas"));
  await page.keyboard.press("Enter");
  await asked;
  await chat("Heating").click({ button: "right" });
  await choose("Delete chat");
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete chat" }).click();
  await chat("Heating").waitFor({ state: "detached" });

  await press("Schedules");
  await page.getByRole("main").getByRole("button", { name: "Heating report", exact: true }).click();
  const runs = () => home.world.journal.entries.filter(({ path }) => path.endsWith("/jobs/report/run")).length;
  await press("Run now");
  await page.getByText("Started", { exact: false }).first().waitFor();
  expect(runs()).toBe(1);

  await page.evaluate(() => void (location.hash = "#/workspace/photos"));
  await page.getByRole("tab", { name: "Albums" }).click();
  await press("New album");
  await page.getByRole("textbox", { name: "Name" }).fill("Boats");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Boats" }).waitFor();
  expect(await page.getByText(/Nothing was changed|still there|Couldn’t|didn’t work/).count()).toBe(0);
});
