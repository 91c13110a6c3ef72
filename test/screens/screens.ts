import type { Page } from "playwright-core";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import type { Home } from "#sim/home.ts";
import { ask } from "../support/sign-in.ts";

export type Scene = { page: Page; home: Home; device: SimulatedDevice };
export type Screen = {
  /** The name of the drawing that it can stand beside. */
  name: string;
  /** Behind `#/workspace/`. */
  at: string;
  /** What the user does there, by English names. */
  steps?: (scene: Scene) => Promise<unknown>;
  /** It shows itself in a window of its own, at an address that has this. */
  window?: string;
  /** Leaves nothing behind that would lie over the next one. */
  after?: (scene: Scene) => Promise<unknown>;
  isDark?: true;
  /** As a user in China sees it. */
  isChinese?: true;
};

const chat = (session: string) => `chat/main?conversationId=${encodeURIComponent(`morvane:u1:main:${session}`)}`;
const settings = (section: string) => `chat?settings=${section}`;
const press = (page: Page, name: string | RegExp) =>
  page
    .getByRole("button", { name, ...(typeof name === "string" && { exact: true }) })
    .first()
    .click();
const tab = (page: Page, name: string | RegExp) => page.getByRole("tab", { name }).first().click();
const choose = (page: Page, name: string | RegExp) => page.getByRole("menuitem", { name }).first().click();

/** An agent's settings, at one of their pages. */
const agentPage =
  (name: string | RegExp) =>
  async ({ page }: Scene) => {
    await press(page, /^Settings for/);
    await press(page.getByRole("dialog") as unknown as Page, name);
  };

const openBudget = async ({ page }: Scene) => {
  await press(page, "Open Household budget");
  await page.frameLocator('iframe[title="Household budget"]').getByText("Next bills").waitFor();
  await press(page, "Open the chat");
};

export const screens: Screen[] = [
  {
    name: "02-chat-running",
    at: chat("heating"),
    async steps({ page }) {
      await ask(page, "Plan the party");
      await page.getByText("Here is the plan").waitFor();
    },
  },
  {
    name: "03-chat-after-dark",
    at: chat("weekend"),
    isDark: true,
    async steps({ page }) {
      await ask(page, "Please delete all photos that exist twice");
      await page.getByText("Shall I move the copies").waitFor();
    },
  },
  { name: "04-new-chat", at: "chat" },
  { name: "05-settings", at: settings("settings") },
  {
    name: "20-library-tree",
    at: "files?path=/data/user/Photos/Albums&select=/data/user/Photos/Albums/Album%202026.pdf",
    async steps({ page }) {
      await press(page, "Library");
      await page.getByRole("treeitem", { name: "My files" }).waitFor();
    },
  },
  {
    name: "21-files-list",
    at: "files/all?path=/data/user",
    async steps({ page }) {
      await page.getByRole("row").nth(4).click();
      await page.keyboard.press("Shift+ArrowDown");
      await page.keyboard.press("Shift+ArrowDown");
    },
  },
  {
    name: "22-files-grid-dark",
    at: "files/all?path=/data/user/Photos/Camera",
    isDark: true,
    steps: ({ page }) => press(page, "Grid"),
  },
  {
    name: "23-names-taken",
    at: "files/all?path=/data/user/Photos",
    async steps({ page }) {
      await page.getByRole("row", { name: "Recipes" }).click();
      await page.keyboard.press("ControlOrMeta+c");
      await page.keyboard.press("Escape");
      await page.getByRole("button", { name: "My files" }).last().click();
      await page.getByRole("row", { name: "Household" }).waitFor();
      await page.keyboard.press("ControlOrMeta+v");
      await page.waitForTimeout(1500);
      await page.keyboard.press("ControlOrMeta+v");
      await page.getByRole("dialog").waitFor();
    },
  },
  {
    name: "24-search-device",
    at: "files/all",
    async steps({ page }) {
      await press(page, "Library");
      await press(page, "Find files");
      await page.getByPlaceholder("Find files by name").fill("heating");
      await press(page, "Look inside files, too");
      await page.getByRole("option").first().waitFor();
    },
  },
  { name: "25-task-center", at: "chat", steps: ({ page }) => press(page, /^Transfers/) },
  {
    name: "26-import-sessions",
    at: "files/all",
    async steps({ page }) {
      await press(page, "Library");
      await press(page, "Add to the library");
      await choose(page, "Import coding sessions");
      await press(page, "Find sessions: Claude Code");
      await page.getByRole("dialog", { name: "Import these sessions?" }).waitFor();
    },
  },
  {
    name: "27-beside-a-file-zh",
    at: "files?path=/data/user/Photos/Albums&select=/data/user/Photos/Albums/Album%202026.pdf",
    async steps({ page }) {
      await press(page, /Ask about/);
      await page.locator("[data-context-chat]").waitFor();
    },
  },
  {
    name: "30-photos-timeline",
    at: "photos",
    async steps({ page }) {
      const tile = (at: number) => page.locator("[data-photo-selectable]").nth(at);
      await tile(3).hover();
      await tile(3).locator("[data-selection-mark], [role=checkbox], button").first().click({ force: true });
    },
  },
  {
    name: "31-photo-large-dark",
    at: "photos",
    isDark: true,
    async steps({ page }) {
      await page.locator("[data-photo-selectable]").nth(4).click();
      await page.waitForTimeout(2500);
    },
    window: "preview",
  },
  { name: "32-albums-home", at: "photos", steps: ({ page }) => tab(page, "Albums") },
  {
    name: "33-person",
    at: "photos",
    async steps({ page }) {
      await tab(page, "Albums");
      await press(page, /^Grandma Ruth/);
    },
  },
  {
    name: "34-photo-map",
    at: "photos",
    async steps({ page }) {
      await tab(page, "Albums");
      await press(page, /^Map/);
      await page
        .getByRole("button", { name: "Show the map" })
        .click({ timeout: 3000 })
        .catch(() => {});
      await page.waitForTimeout(2500);
    },
  },
  {
    name: "35-pdf-find",
    at: chat("papers"),
    async steps({ page }) {
      await page.getByText("Heat pump, manual.pdf").first().click();
      await press(page, /^Find/);
      await page.keyboard.type("filter");
    },
  },
  { name: "36-meetings-list", at: "meetings" },
  { name: "37-meeting-detail", at: "meetings?meetingId=seeded-0" },
  {
    name: "38-recording",
    at: "meetings",
    async steps({ page }) {
      await press(page, "Record");
      await page.getByRole("button", { name: "Finish" }).waitFor();
    },
  },
  { name: "40-apps", at: "apps" },
  { name: "41-app-open", at: "apps", steps: openBudget },
  {
    name: "41-app-versions",
    at: "apps",
    async steps(scene) {
      await openBudget(scene);
      await tab(scene.page, "Details");
    },
  },
  {
    name: "42-app-asks",
    at: chat("weekend"),
    async steps({ page, device }) {
      device.askToAct({
        kind: "grant",
        app: "household-budget",
        action: "calendar.create_event",
        params: { calendar: "Family", title: "Rent, January", start: "2027-01-02 07:00", repeat: "monthly" },
        minutes: 30,
      });
      await page.getByRole("alertdialog").waitFor();
    },
    async after({ page }) {
      await page.waitForTimeout(900);
      await press(page, "Don’t allow");
    },
  },
  { name: "43-schedules", at: "schedules", steps: ({ page }) => page.locator("[data-task-button]").first().click() },
  {
    name: "44-new-task",
    at: "schedules",
    async steps({ page }) {
      await press(page, "New task");
      await choose(page, "Fill in a form");
      await page.getByText("Weekly").first().click();
    },
  },
  { name: "45-agent-settings", at: chat("weekend"), steps: agentPage(/^Memory/) },
  { name: "45-agent-skills", at: chat("weekend"), steps: agentPage(/^Skills/) },
  { name: "45-agent-connections", at: chat("weekend"), steps: agentPage(/^Connections/) },
  { name: "46-template-store", at: "store" },
  { name: "47-memory-settings", at: settings("memory") },
  { name: "48-memory-day-dark", at: settings("memory-history"), isDark: true },
  { name: "50-connections", at: settings("connectors") },
  {
    name: "51-command-consent",
    at: settings("connectors"),
    async steps({ page }) {
      await tab(page, "Your own");
      await press(page, "Add");
      await choose(page, "MCP server");
      await page.getByLabel("Name", { exact: true }).fill("Weather station");
      await page.getByRole("button", { name: "Transport:" }).click();
      await page.getByText("stdio", { exact: true }).last().click();
      const args = Array.from({ length: 12 }, (_, at) => [`--part-${at}`, `Allotment, south slope ${at}`]).flat();
      await page.getByLabel("Bridge configuration").fill(JSON.stringify({ command: "npx", args }));
      await press(page, "Test");
      await page.getByTestId("program-question").waitFor();
    },
  },
  {
    name: "52-messenger-scan",
    at: settings("im"),
    async steps({ page }) {
      await press(page, /^WeChat/);
      await press(page, "Agree");
      await page.getByRole("img", { name: /^Code for/ }).waitFor();
    },
  },
  { name: "52-messengers", at: settings("im") },
  { name: "53-hardware", at: settings("connectors"), steps: ({ page }) => tab(page, "At home") },
  { name: "55-device-upgrade", at: settings("device-firmware") },
  {
    name: "56-snapshots",
    at: "files/all?view=snapshot",
    async steps({ page }) {
      await page.locator("[data-snapshot-target]").first().getByRole("button").first().click();
      await page.locator("[data-snapshot]").first().waitFor();
    },
  },
  { name: "57-plan", at: settings("credits") },
  { name: "57-plan-dark", at: settings("credits"), isDark: true },
  { name: "59-account-security", at: settings("account-security") },
  {
    name: "61-notices",
    at: "chat",
    async steps({ page }) {
      await page.getByRole("button", { name: /notification/i }).click();
    },
  },
];

/** What stands in no drawing. */
export const further: Screen[] = [
  "account",
  "devices",
  "connect-device",
  "device",
  "device-runtime",
  "device-storage",
  "device-connection",
  "device-timezone",
  "device-components",
  "device-remote-assistance",
  "coding-agents",
  "this-computer",
  "privacy",
  "clear-cache",
  "help",
  "help-submit",
  "shortcuts",
  "notification-settings",
  "login-history",
  "password",
  "two-factor",
]
  .map((section): Screen => ({ name: `settings-${section}`, at: settings(section) }))
  .concat([
    { name: "schedules-runs", at: "schedules?view=runs" },
    { name: "files-recent", at: "files/all?view=recent" },
    { name: "files-bin", at: "files/all?view=recycle" },
    { name: "chat-weekend", at: chat("weekend") },
    { name: "store-agents", at: "store?tab=agent" },
  ]);
