import { expect, test } from "vitest";
import { CONNECTOR_SETUP_DRAFT_FENCE } from "#shared/chat-wire.ts";
import { startedPrograms } from "#sim/device/endpoints/own-connections.ts";
import { chatPage } from "../support/chat-page.ts";
import { openSignedIn } from "../support/open-signed-in.ts";
import { openProfile } from "../support/pages.ts";
import { BASE, connectionsPage, openConnections, pressed } from "./connections.ts";
import { mcpServerForTest } from "./mcp-server.ts";

const PROGRAM = { command: "demo-tools", args: ["--folder", "/home/notes"] };
const SECRET = "garden-word-73";
const INTENT = `${BASE}/custom-connections/creation-intents/`;

async function open() {
  const opened = await connectionsPage();
  const { page } = opened;
  const press = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).click();
  const field = (name: string) => page.getByLabel(name, { exact: true });
  const begin = async (kind: "MCP server" | "Web API") => {
    await press("Add");
    await page.getByRole("menuitem", { name: kind }).click();
    await field("Name").waitFor();
  };
  const choose = async (name: string, option: string) => {
    await page.getByRole("button", { name: `${name}:` }).click();
    await page.getByText(option, { exact: true }).last().click();
  };
  const own = page.locator("[data-own-connection]");
  await page.getByRole("tab", { name: "Your own" }).click();
  return { ...opened, press, field, begin, choose, own };
}

test("an MCP server is tried, asks for its credential again at another address, and never shows it", async () => {
  const garden = await mcpServerForTest(SECRET);
  const { page, press, field, begin, choose, own } = await open();
  await begin("MCP server");
  await field("Name").fill("Garden");
  // Whatever isn't the device itself is asked about.
  await field("Address").fill(` HTTP://${garden.address.replace("127.0.0.1", "0.0.0.0")}`);
  await choose("Sign-in", "Token");
  await press("Test");
  await press("Don’t connect");
  await press("Test");
  await press("Connect anyway");
  await page.getByText(/reaches it, but it answers with error .401/).waitFor();
  await field("Token").fill(SECRET);
  await press("Test");
  await page.getByText("It works. It has 1 tool.").waitFor();
  garden.tools.push("water_plants");
  await press("Test");
  await page.getByText("It works. It has 2 tools. 1 is new.").waitFor();
  await press("Save");

  await own.waitFor();
  expect(await page.getByRole("button", { name: "Close", exact: true }).isEnabled()).toBe(true);
  await own.click();
  await page.getByText("water_plants").waitFor();
  expect(await field("Token").inputValue()).toBe("");
  await field("Name").fill("Garden at home");
  await press("Save");
  await press("Connect anyway");
  await own.getByText("Garden at home").click();
  garden.tools.push("move_plants");
  await field("Name").fill("Garden, but");
  await press("Check for new tools");
  await page.getByText("1 new, 0 removed.").waitFor();
  expect(await field("Name").inputValue()).toBe("Garden, but");
  await field("Address").fill(`http://localhost:9/mcp`);
  await press("Save");
  await page.getByText(/Enter it again/).waitFor();
  const stored = await page.evaluate(() =>
    JSON.stringify([...Object.entries(localStorage), ...Object.entries(sessionStorage), location.href]),
  );
  expect(stored).not.toContain(SECRET);
  expect(await page.content()).not.toContain(SECRET);
});

test("an API comes from its description or a curl line, without the token in it", async () => {
  const { page, press, field, begin, own, home } = await open();
  await begin("Web API");
  const paths = Object.fromEntries(
    Array.from({ length: 600 }, (_, at) => [`/plants/${at}`, { get: { operationId: `plant${at}` } }]),
  );
  const address = home.ready.url ?? "";
  const schema = { openapi: "3.0.0", info: { title: "Garden", version: "1" }, servers: [{ url: address }], paths };
  const paste = field("Or paste a curl command or an OpenAPI description");
  await paste.fill(`curl -H 'Authorization: Bearer ${SECRET}' https://garden.example/v1/plants`);
  await press("Read it");
  await page.getByText(/credential wasn’t copied/).waitFor();
  expect(await field("Address").inputValue()).toBe("https://garden.example");
  expect(await page.content()).not.toContain(SECRET);
  await paste.fill("openapi: 3.0.0\ninfo: { title: Pots }\npaths:\n  /pots: { get: { operationId: listPots } }\n");
  await press("Read it");
  await page.getByText("1 of 1 endpoint selected").waitFor();
  const file = page.locator("input[accept*='.yaml']");
  await file.setInputFiles({ name: "notes.json", mimeType: "application/json", buffer: Buffer.from("Hello") });
  await page.getByText("This couldn’t be read.").waitFor();
  const pots = "openapi: 3.0.0\npaths: { /pots: { get: {} }, /seeds: { get: {} } }\n";
  await file.setInputFiles({ name: "pots.yaml", mimeType: "text/yaml", buffer: Buffer.from(pots) });
  await page.getByText("2 of 2 endpoints selected").waitFor();
  await field("Address").fill("");
  await paste.fill(JSON.stringify(schema));
  await press("Read it");
  await page.getByText("600 of 600 endpoints selected").waitFor();
  await page.getByRole("checkbox", { name: /plant1 / }).click();
  await page.getByText("599 of 600 endpoints selected").waitFor();
  // It was copied with a token, and isn't saved without one.
  await press("Save");
  await page.getByText("Fill this in.").waitFor();
  await field("Token").fill(SECRET);
  await press("Save");
  await own.click();
  await page.getByText("599 endpoints").waitFor();
  await press("Load a newer description");
  await field("OpenAPI description or its address").fill("openapi: 3.0.0\npaths: { /pots: { get: {} } }\n");
  await press("Read it");
  await press("Apply");
  await press("Undo the last change");
  // What is saved from here on is what was there before.
  await page.getByText("599 endpoints").waitFor();
  await press("Delete");
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await page.getByText("Nothing of your own yet").waitFor();
});

test("an API has the endpoints that its form shows, also on another computer", async () => {
  const { page, press, field, begin, own, home } = await open();
  await begin("Web API");
  await field("Name").fill("Garden");
  await field("Address").fill(home.ready.url ?? "");
  await press("Check address");
  await page.getByText(/reaches this address/).waitFor();
  for (const name of ["plants", "pots", "seeds", "beds", "tools"]) {
    await field("Path").fill(`/${name}`);
    await field("Name for agents").fill(`list_${name}`);
    await press(name === "plants" ? "Add more endpoints" : "Add this one");
  }
  await press("Save");
  await own.waitFor();
  const other = await (await openProfile({ baseURL: home.ready.url ?? "" })).newPage();
  await openSignedIn(other, home.clouds.Global.signIn("demo@example.com"));
  await openConnections(other);
  const shownElsewhere = async () => {
    await other.reload();
    await other.getByRole("tab", { name: "Your own" }).click();
    await other.locator("[data-own-connection]").click();
    const rows = other.getByRole("region", { name: /endpoints$/ }).getByRole("listitem");
    await rows.first().waitFor();
    const shown = await rows.getByRole("button", { name: /^GET/ }).allInnerTexts();
    return new Set(shown.map((row) => /\/(\w+)$/.exec(row)?.[1]));
  };
  expect(await shownElsewhere()).toEqual(new Set(["plants", "pots", "seeds", "beds", "tools"]));

  await own.click();
  await press(/^Remove .list_pots/);
  // The one on show is gone with its fields.
  await page.getByRole("button", { name: /^GET list_seeds/ }).click();
  await press(/^Remove .list_seeds/);
  expect(await field("Path").inputValue()).toBe("");
  await page.getByRole("button", { name: /^GET list_tools/ }).click();
  await press("Save");
  await own.waitFor();
  expect(await shownElsewhere()).toEqual(new Set(["plants", "beds", "tools"]));
});

test("a connection that the cloud runs signs in on the page of its service", async () => {
  const { page, own, cloud, home } = await open();
  const [account] = cloud.connectionsOf(home.ready.devices[0]?.sn ?? "");
  const auth_kind = "oauth2_authorization_code";
  const orchard = { kind: "custom_api", name: "Orchard", base_url: "https://orchard.example", auth_kind };
  cloud.saveOwnConnection(account?.owner ?? "", orchard, { id: undefined, key: undefined });
  await page.reload();
  await page.getByRole("tab", { name: "Your own" }).click();
  await own.click();
  const refused = await pressed(page, "Sign in");
  await refused.getByRole("button", { name: "Refuse" }).click();
  await page.getByText("That didn’t work.").waitFor();
  const popup = await pressed(page, "Sign in");
  await popup.getByRole("button", { name: "Allow as Robin at work" }).click();
  await page.getByText("Signed in.").waitFor();
});

test("a program is shown whole before it starts, and again with one letter changed", async () => {
  const { page, press, field, begin, choose, own } = await open();
  const started = startedPrograms().length;
  const program = (folder: string) => JSON.stringify({ command: "demo-tools", args: ["--folder", folder] });
  await begin("MCP server");
  await field("Name").fill("Notes");
  await choose("Transport", "stdio");
  const asked = page.getByTestId("program-question");
  await field("Bridge configuration").fill(program("/a"));
  await press("Test");
  await asked.getByText("/a", { exact: true }).waitFor();
  await press("Don’t run it");
  expect(startedPrograms()).toHaveLength(started);
  await press("Test");
  await press("Run it");
  await page.getByText("It works. It has 2 tools.").waitFor();
  await field("Bridge configuration").fill(program("/\u0430\u202e"));
  await press("Save");
  await asked.getByText("U+202E").waitFor();
  await press("Don’t run it");
  await field("Bridge configuration").fill(program("/a"));
  await press("Save");
  await own.getByText("Notes").waitFor();
  expect(startedPrograms().slice(started)).toEqual([
    ["demo-tools", "--folder", "/a"],
    ["demo-tools", "--folder", "/a"],
  ]);
});

test.each([
  ["its key is registered", "MCP server", `**${INTENT}*`],
  ["the device saves it", "MCP server", "**/custom-local/save"],
  ["its key is registered", "Web API", `**${INTENT}*`],
  ["the cloud makes it", "Web API", `**${BASE}/custom-connections`],
] as const)("a page that is closed while %s (%s) leaves one connection in the end", async (_, kind, request) => {
  const garden = await mcpServerForTest(SECRET);
  const { page, press, field, begin, choose, own, home } = await open();
  // An older cloud can't tell what became of it.
  home.world.otherForms = false;
  const fill = async () => {
    await begin(kind);
    await field("Name").fill("Garden");
    await field("Address").fill(kind === "Web API" ? (home.ready.url ?? "") : `http://${garden.address}`);
    await choose("Sign-in", "Token");
    await field("Token").fill(SECRET);
    await press("Save");
  };
  for (const hasArrived of [false, true]) {
    const reached = new Promise<void>((resolve) => {
      void page.route(request, async (route) => {
        if (hasArrived) await route.fetch();
        resolve();
      });
    });
    await fill();
    await reached;
    await page.reload();
    await page.unrouteAll({ behavior: "ignoreErrors" });
    await page.getByRole("tab", { name: "Your own" }).click();
    await fill();
    await own.getByText("Garden").first().waitFor();
    expect(await own.count()).toBe(1);
    await own.click();
    await press("Delete");
    await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
    await page.getByText("Nothing of your own yet").waitFor();
  }
});

test("a connection is offered to others once, however often that is pressed, and taken back", async () => {
  const { page, press, field, begin, own, home, cloud } = await open();
  // An older device doesn't know how to try a connection.
  await page.route("**/custom-local/capabilities", (route) => route.fulfill({ status: 404, body: "{}" }));
  await begin("Web API");
  await field("Name").fill("Garden");
  await field("Address").fill(home.ready.url ?? "");
  await press("Save");
  await page.getByText(/can’t do this right now. Is it on, and up to date/).waitFor();
  await page.unrouteAll();
  await press("Save");
  await own.click();
  await page.getByRole("button", { name: "Publish" }).dblclick();
  await page.getByText("It’s being reviewed.").waitFor();
  cloud.reviewPublications("published");
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await own.click();
  await page.getByText("Everyone can use it.").waitFor();
  await press("Unpublish");
  await page.getByRole("alertdialog").getByRole("button", { name: "Unpublish" }).click();
  await page.getByText("Only you can use it.").waitFor();
  const asked = home.world.journal.entries.filter(({ method, path }) => method === "POST" && /publications/.test(path));
  expect(asked.map(({ path }) => path.split("/").at(-1))).toEqual(["publications", "take-down"]);
});

test("what an agent proposes is on in its chat, also when the page was closed on the way", async () => {
  const draft = {
    version: 1,
    kind: "custom_mcp",
    config: { name: "Notes", transport: "stdio", bridge_config: PROGRAM },
  };
  const say = `This would help.\n\n\`\`\`${CONNECTOR_SETUP_DRAFT_FENCE}\n${JSON.stringify(draft)}\n\`\`\``;
  const { page, composer, frames, home } = await chatPage({ turns: [{ when: "notes", steps: [{ say }] }] });
  home.world.otherForms = false;
  await composer.fill("notes");
  await composer.press("Enter");
  const card = page.getByTestId("connector-proposal");
  await card.getByText("/home/notes").waitFor();
  const saving = new Promise<void>((resolve) => {
    void page.route("**/custom-local/save", async (route) => {
      await route.fetch();
      resolve();
    });
  });
  await card.getByRole("button", { name: "Connect" }).click();
  await page.getByRole("button", { name: "Run it", exact: true }).click();
  await saving;
  await page.reload();
  await page.unrouteAll({ behavior: "ignoreErrors" });
  await card.getByText(/Notes.* is connected/).waitFor();
  await composer.fill("And now?");
  await composer.press("Enter");
  await expect.poll(() => frames("chat.send").length).toBe(2);
  // A message that names nothing leaves everything on.
  const { connector_context: said } = frames("chat.send").at(-1) as { connector_context?: object };
  expect(said ? JSON.stringify(said) : "custom_mcp:").toContain("custom_mcp:");
  await page.reload();
  await card.getByText(/Notes.* is connected/).waitFor();
  await page.getByRole("button", { name: "Skills and connections" }).click();
  await page.getByRole("menuitem", { name: "Connections" }).click();
  await page.getByRole("menuitem", { name: /^All connections/ }).click();
  await page.getByRole("button", { name: "Notes", exact: true }).click();
  await page.getByText("list_notes").waitFor();
});
