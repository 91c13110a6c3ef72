import { randomUUID } from "node:crypto";
import type { Page } from "playwright-core";
import { releaseOf } from "#sim/device/firmware/releases.ts";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import type { Home } from "#sim/home.ts";
import { ask } from "../support/sign-in.ts";
import type { audiences } from "./audiences.ts";
import { dropFiles, smallFiles, writeDays } from "./belongings.ts";

/** `folder` has the application's own files. */
export type Scene = { page: Page; home: Home; device: SimulatedDevice; folder: string };
export type Screen = {
  /** The name of the drawing that it can stand beside. */
  name: string;
  /** Behind `#/workspace/`; without it the screen begins where the last one has ended. */
  at?: string;
  /** Who sees it, if not the home's usual user. */
  who?: keyof typeof audiences;
  /** What the user does there, by English names. */
  steps?: (scene: Scene) => Promise<unknown>;
  /** It shows itself in a window of its own, at an address that has this. */
  window?: string;
  /** Leaves nothing behind that would lie over the next one. */
  after?: (scene: Scene) => Promise<unknown>;
  isDark?: true;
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
    name: "07-outage-dark",
    at: "chat",
    isDark: true,
    async steps({ page, device }) {
      device.power.cut();
      await page.getByRole("heading", { name: /isn’t answering/ }).waitFor({ timeout: 90_000 });
    },
    after: async ({ device }) => device.power.back(),
  },
  {
    name: "20-library-tree",
    at: "files?path=/data/user/Photos/Albums&select=/data/user/Photos/Albums/Album%202026.pdf",
    async steps({ page }) {
      await press(page, "Library");
      await page.getByRole("treeitem", { name: "My files" }).waitFor();
      await page.getByText("New Year").first().waitFor();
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
    at: "files/all?path=/data/user/Cabin",
    async steps({ page, folder }) {
      const names = ["Inventory.xlsx", "Keys and neighbours.docx", "Stove and wood.jpg"];
      const files = smallFiles(folder, names);
      await dropFiles(page, files);
      for (const name of names) await page.getByRole("row", { name, exact: true }).waitFor();
      await dropFiles(page, files);
      await page.getByText("names are already taken").waitFor();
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
  {
    name: "25-task-center",
    at: "files/all?path=/data/user/Cabin",
    async steps({ page, device, folder }) {
      const names = ["Offer, new roof.pdf", "Red boat.jpg", "Songs by the fire.m4a"];
      await dropFiles(page, smallFiles(folder, names));
      for (const name of names) await page.getByRole("row", { name, exact: true }).waitFor();
      const upload = "POST /api/v1/file/upload";
      for (let go = 0; go < 9; go++) device.fail(upload, "reject-before-execution");
      await dropFiles(page, smallFiles(folder, ["Mia’s phone, summer.zip"]));
      await press(page, /^Transfers/);
      await page.getByRole("dialog").getByText(/of 15/).first().waitFor();
    },
  },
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
      for (const at of [5, 6, 7]) {
        const tile = page.locator("[data-photo-selectable]").nth(at);
        await tile.hover();
        await tile.locator("[data-photo-tile-select]").click();
      }
    },
  },
  {
    name: "31-photo-large-dark",
    at: "photos",
    isDark: true,
    async steps({ page }) {
      await page.locator("[data-photo-selectable]").nth(4).click();
      const viewer = () =>
        page
          .context()
          .pages()
          .find((one) => one.url().includes("preview"));
      for (let look = 0; look < 60 && !(await viewer()?.locator("main img").count()); look++)
        await page.waitForTimeout(500);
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
      await page.getByText(/^\d+ of /).waitFor();
    },
  },
  { name: "36-meetings-list", at: "meetings" },
  { name: "37-meeting-detail", at: "meetings?meetingId=seeded-0" },
  {
    name: "38-recording",
    at: "meetings",
    async steps({ page }) {
      await press(page, "Record");
      await page.getByText("Starting", { exact: true }).waitFor({ state: "detached" });
      await page.waitForTimeout(6000);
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
  {
    name: "47-memory-settings",
    at: settings("memory"),
    async steps({ page, folder }) {
      writeDays(folder);
      await press(page, "Start taking notes");
      await page.getByText("All your days are there.").waitFor();
    },
  },
  {
    name: "48-memory-day-dark",
    at: settings("memory-history"),
    isDark: true,
    async steps({ page, folder }) {
      writeDays(folder);
      await page.reload();
      await page.getByRole("group", { name: "Days" }).getByRole("button").nth(1).click();
      await page.getByText("Kitchen, second offer").click();
    },
  },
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
  {
    name: "55-device-upgrade",
    at: settings("device-firmware"),
    async steps({ page, device }) {
      device.firmware.release = releaseOf("4.3.0");
      device.firmware.stepMs = 60;
      await page.reload();
      await press(page, /^Download/);
      await page.getByRole("button", { name: /^Install/ }).waitFor();
      device.firmware.stepMs = 600;
      await press(page, /^Install/);
      await press(page, "Install and restart");
      await page.getByRole("heading", { name: /plugged in/ }).waitFor();
      await page.waitForTimeout(4000);
    },
  },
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

/** The hour in the office follows it. */
const inTheme = (page: Page, theme: "dark" | "light") =>
  page.evaluate((theme) => {
    localStorage.setItem("morvane_theme", theme);
    dispatchEvent(new StorageEvent("storage", { key: "morvane_theme" }));
  }, theme);
const inOffice = { who: "in the office" } as const;
screens.push(
  {
    name: "01-welcome",
    who: "signed out",
    steps: ({ page }) => page.getByRole("textbox", { name: "Email" }).fill("demo@example.com"),
  },
  {
    name: "01-welcome-zh",
    who: "signed out",
    async steps({ page }) {
      await page.evaluate(() => {
        localStorage.setItem("morvane_region", "CN");
        localStorage.setItem("morvane_language", "zh-CN");
      });
      await page.reload();
      await page.getByText("13800000000").first().click();
      await page.getByRole("checkbox").first().click();
      await page
        .getByRole("button", { name: /验证码/ })
        .first()
        .click();
      await page.getByText("输入验证码").waitFor();
      await page.keyboard.type("407");
    },
  },
  {
    name: "60-guide-dark",
    who: "new",
    isDark: true,
    async steps({ page }) {
      await page.getByRole("heading", { name: "What keeps you busy" }).waitFor();
      await page.keyboard.type("The new house");
      await page.keyboard.press("Enter");
      await page.getByRole("heading", { name: "What can I take" }).waitFor();
    },
  },
  { name: "04-new-chat-zh", who: "in China", at: "chat" },
  {
    name: "39-meeting-detail-zh-dark",
    who: "in China",
    at: "meetings?meetingId=seeded-0",
    isDark: true,
    steps: ({ page }) => tab(page, /发言人/),
  },
  { name: "49-schedules-zh", who: "in China", at: "schedules?view=runs" },
  {
    name: "58-checkout-zh",
    who: "in China",
    at: "chat?settings=credits&creditsView=subscribe",
    async steps({ page }) {
      await page
        .getByRole("button", { name: /^(升级|选择)：/ })
        .first()
        .click();
      await press(page, /^同意/);
      await page.locator("[role=dialog] [role=img]").first().waitFor();
    },
  },
  {
    name: "75-office-without-3d-zh",
    who: "in China",
    at: "chat",
    async steps({ page }) {
      await page.evaluate(() => {
        HTMLCanvasElement.prototype.getContext = () => null;
        location.hash = "#/workspace/agent-office";
      });
      for (const name of ["Tolv", "管家", "小探"]) await press(page, new RegExp(`^${name}`));
    },
  },
  {
    name: "54-agent-wants-this-computer",
    who: "with a display",
    at: chat("weekend"),
    async steps({ page, device, folder }) {
      await device.computer.connected();
      const script = `cd "$HOME/Desktop"
mkdir -p Bills/2025 Bills/2026 Pictures
mv -n Bill*2025*.pdf Bills/2025/
mv -n Bill*2026*.pdf Bills/2026/
mv -n *.png *.jpg Pictures/`;
      const expires_at = device.computer.now() + 60_000;
      const params = { task_id: randomUUID(), expires_at, script, cwd: folder };
      void device.computer.command("ps.submit", { session: "morvane:u1:main:weekend", params, withinMs: 4500 });
      await page.waitForTimeout(2500);
    },
    window: "/@shell/dialogs/",
  },
  {
    name: "74-office-loading",
    ...inOffice,
    async steps({ page, device }) {
      device.startTurn("morvane:u1:main:weekend", [
        {
          todo: [
            ["Read the offers", "completed"],
            ["Comparing the guarantees", "in_progress"],
            ["Write to the roofer", "pending"],
          ],
        },
        { hold: "guarantees" },
      ]);
      device.startTurn("morvane:u1:scout:bikes", [{ say: "Three flights to Lisbon" }]);
      device.startTurn("morvane:u1:keeper:recipes", [{ ask: "Thursday or Friday?", on: { else: [] } }]);
      await page.evaluate(() => void (location.hash = "#/workspace/agent-office"));
      await page.getByText("Opening the office").waitFor();
    },
  },
  {
    name: "70-office",
    ...inOffice,
    steps: ({ page }) => page.locator("canvas[data-office-scene-ready=true]").waitFor({ timeout: 300_000 }),
  },
  {
    name: "71-office-agent",
    ...inOffice,
    async steps({ page }) {
      await page.getByRole("button", { name: /^Tolv/ }).last().press("Enter");
      await page.getByRole("dialog", { name: "Tolv" }).waitFor();
      await page.waitForTimeout(9000);
    },
    after: ({ page }) => page.keyboard.press("Escape"),
  },
  {
    name: "73-office-night",
    ...inOffice,
    isDark: true,
    async steps({ page }) {
      await inTheme(page, "dark");
      await press(page, "Show the whole office");
      await page.waitForTimeout(20_000);
      const name = await page.locator("[data-office-resident-identity]:visible").last().boundingBox();
      await page.mouse.click(name!.x + 12, name!.y + 12, { button: "right" });
      await page.getByRole("menuitem").nth(1).hover();
      await page.waitForTimeout(9000);
    },
    async after({ page }) {
      await page.keyboard.press("Escape");
      await inTheme(page, "light");
    },
  },
  {
    name: "72-office-edit",
    ...inOffice,
    async steps({ page }) {
      await press(page, "Furnish the office");
      await press(page, "Billiards table");
      for (const x of [700, 720, 740]) {
        await page.mouse.move(x, 400);
        await page.waitForTimeout(5000);
      }
    },
  },
);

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
