import type { Page } from "playwright-core";
import { withinTime } from "#shared/within-time.ts";
import { releaseOf } from "#sim/device/firmware/releases.ts";
import { ask, composerOf, signInByPassword } from "../../support/sign-in.ts";
import type { Held } from "./held.ts";
import type { Life } from "./life.ts";

/** What has to be there from now on, and how often. */
export type Trace = { what: string; times: number | ((day: number) => number); count: (held: Held) => number };

/** Something that somebody does with the application on one day. Answers what it leaves. */
type Errand = (life: Life) => Promise<Trace[]>;

const once = (what: string, count: Trace["count"]): Trace => ({ what, times: 1, count });

const said = (text: string): Trace =>
  once(
    `the message “${text}”`,
    ({ device }) =>
      device?.sessions.flatMap(({ turns }) => turns.flat()).filter((row) => row.role === "user" && row.content === text)
        .length ?? 0,
  );

/** Who leaves before a first message was sent finds it in the composer again, so they wait for that, and for the answer. */
async function isAnswered(life: Life, text: string): Promise<Trace[]> {
  const message = said(text);
  await life.until(() => message.count(life.held()) > 0, `${message.what} is on the device`);
  await life.page.getByRole("button", { name: "Stop", exact: true }).waitFor({ state: "detached" });
  return [message];
}

/** A name of letters alone, as the device leaves out the others. */
const spelled = (mark: number) => String(mark).replaceAll(/\d/g, (digit) => "abcdefghij".charAt(Number(digit)));

async function leaveSettings(page: Page): Promise<void> {
  await page.locator("[data-settings-page]").getByRole("button", { name: "Close" }).first().click();
  await page.locator("[data-settings-page]").waitFor({ state: "detached" });
}

async function talk(life: Life): Promise<Trace[]> {
  const { page } = life;
  const question = `What is new on day ${life.mark()}?`;
  await life.open("New chat");
  await composerOf(page).waitFor();
  await ask(page, question);
  await page.getByRole("article", { name: "You" }).getByText(question).waitFor();
  return isAnswered(life, question);
}

async function record(life: Life): Promise<Trace[]> {
  const { page } = life;
  await life.open("Meetings");
  const before = life.held().device?.meetings.changed.length ?? 0;
  await page.getByRole("button", { name: "Record", exact: true }).click();
  await page.getByRole("timer").getByText("00:03").waitFor();
  await page.getByRole("button", { name: "Finish" }).click();
  await life.until(() => (life.held().device?.meetings.changed.length ?? 0) > before, "the recording is on the device");
  const id = life.held().device?.meetings.changed.at(-1)?.id;
  return [
    once(`the meeting ${id}`, ({ device }) => device?.meetings.changed.filter((one) => one.id === id).length ?? 0),
  ];
}

/** A paper of the house is looked up and asked about. */
async function paper(life: Life): Promise<Trace[]> {
  const { page } = life;
  const question = `What does it cost on day ${life.mark()}?`;
  await life.openAt("#/workspace/files");
  const row = (name: string) => page.getByRole("treeitem", { name, exact: true });
  for (const folder of ["Household", "Insurance"])
    if ((await row(folder).getAttribute("aria-expanded")) !== "true") await row(folder).click();
  await row("Home.md").click();
  const ask = page.getByRole("button", { name: "Ask about this" });
  if (await ask.isVisible()) await ask.click();
  const beside = page.getByRole("complementary", { name: "Chat about this page" });
  await beside.locator("[data-chat-composer]").fill(question);
  await page.keyboard.press("Enter");
  await beside.getByRole("article", { name: "You" }).getByText(question).waitFor();
  return isAnswered(life, question);
}

async function album(life: Life): Promise<Trace[]> {
  const { page } = life;
  const title = `Week ${life.mark()}`;
  await life.open("Photos");
  await page.getByRole("tab", { name: "Albums" }).click();
  await page.getByRole("button", { name: "New album" }).first().click();
  await page.getByRole("textbox", { name: "Name" }).fill(title);
  await page.getByRole("button", { name: "Choose photos" }).click();
  const picker = page.getByRole("dialog", { name: "Choose photos" });
  for (const at of [1, 2, 3]) await picker.locator(`[data-timeline-index='${at}']`).click();
  await picker.getByRole("button", { name: "Add these" }).click();
  await page.getByRole("button", { name: "Create album" }).click();
  await page.getByText(`Album “⁨${title}⁩” created`).waitFor();
  await page.getByRole("button", { name: "Back to the albums" }).click();
  return [
    once(
      `the album “${title}” with its three pictures`,
      ({ albums }) => albums.filter((one) => one.title === title && Object.keys(one.members).length === 3).length,
    ),
  ];
}

/** An app is wished for, and changed when it is there. */
async function app(life: Life): Promise<Trace[]> {
  const { page } = life;
  const name = `Chores ${spelled(life.mark())}`;
  await life.open("Apps");
  await page.getByRole("button", { name: "New app" }).click();
  await page.getByRole("menuitem", { name: "Ask an agent" }).click();
  await page.getByRole("button", { name: /^A plant diary/ }).waitFor();
  await ask(page, `${name} for the family`);
  const { holds } = life.home.world;
  await withinTime(60_000, holds.held("building an app"), () => new Error("the wish didn't reach the device"));
  holds.release("building an app");
  await page.frameLocator(`iframe[title="${name}"]`).getByText("It runs since").waitFor();
  const wish = `Make the titles orange, ${name}`;
  await ask(page, wish);
  await page.getByText(/^Version \d+ is running$/).waitFor();
  await life.open("Apps");
  await page.getByRole("button", { name: `Open ${name}` }).waitFor();
  return [said(wish)];
}

/** Runs each morning from now on. */
async function task(life: Life): Promise<Trace[]> {
  const { page, day } = life;
  const name = `Weather ${life.mark()}`;
  await life.open("Schedules");
  await page.getByRole("button", { name: "New task" }).first().click();
  await page.getByText("Fill in a form").click();
  const form = page.getByRole("dialog", { name: "New task" });
  await form.getByLabel("Name").fill(name);
  await form.getByLabel("What should be done?").fill("How is the weather?");
  await form.getByRole("button", { name: "Create task" }).click();
  await page.getByRole("button", { name, exact: true }).first().waitFor();
  return [
    once(`the task “${name}”`, ({ device }) => device?.schedules?.jobs.filter((job) => job.name === name).length ?? 0),
    {
      what: `a run each morning of “${name}”`,
      times: (today) => today - day,
      count: ({ device }) => device?.schedules?.runs.filter((run) => run.job_name === name).length ?? 0,
    },
  ];
}

async function messenger(life: Life): Promise<Trace[]> {
  const { page, device } = life;
  const before = device.messengers.channels.length;
  await life.openAt("#/workspace/chat?settings=im");
  await page
    .getByRole("button", { name: /^WeChat/ })
    .last()
    .press("Enter");
  await page.getByRole("button", { name: "Agree" }).press("Enter");
  const [code, again] = [page.getByRole("img", { name: /^Code for/ }), page.getByRole("button", { name: "New code" })];
  await code.or(again).first().waitFor();
  // An answer was lost, and the window says so.
  if (!(await code.isVisible())) await again.click();
  await code.waitFor();
  const scan = device.onboarding.open.at(-1);
  if (!scan) throw new Error("no scan waits for the phone");
  device.onboarding.answer(scan, "allow");
  await page.getByRole("button", { name: "Done" }).click();
  await leaveSettings(page);
  return [{ what: "the new messenger", times: 1, count: () => device.messengers.channels.length - before }];
}

/** A page of the guest book is deleted by mistake, and comes back from a snapshot. */
async function snapshot(life: Life): Promise<Trace[]> {
  const { page } = life;
  const book = ({ file }: Held) => (file("data/user/Cabin/Guest book.md") ? 1 : 0);
  await life.openAt("#/workspace/context?view=snapshot");
  await page.locator('[data-snapshot-target="Cabin"]').getByRole("button").first().click();
  await page.getByRole("button", { name: "Take one now" }).click();
  await page.getByText("Snapshot taken", { exact: true }).waitFor();
  await life.openAt("#/workspace/context?path=/data/user/Cabin");
  await page.getByRole("row", { name: "Guest book.md" }).click();
  await page.keyboard.press("Delete");
  await page.getByRole("alertdialog").getByRole("button").last().click();
  await life.until(() => book(life.held()) === 0, "the guest book is deleted");
  await life.openAt("#/workspace/context?view=snapshot");
  await page.locator('[data-snapshot-target="Cabin"]').getByRole("button").first().click();
  await page.locator("[data-snapshot]").first().click();
  await page.getByRole("button", { name: "Restore everything" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Restore everything" }).click();
  await page.getByText("Cabin was restored", { exact: true }).waitFor();
  return [once("the guest book", book)];
}

async function upgrade(life: Life): Promise<Trace[]> {
  const { page, device } = life;
  device.firmware.release = releaseOf("4.3.0");
  device.firmware.stepMs = 20;
  await life.openAt(`#/workspace/chat?settings=device-firmware&deviceId=${device.sn}`);
  await page.getByRole("button", { name: "Check again" }).click();
  await page.getByRole("button", { name: "Download" }).click();
  await page.getByRole("button", { name: "Install", exact: true }).click();
  await page.getByRole("button", { name: "Install and restart" }).click();
  await page.getByText("Installed: 4.3.0").waitFor();
  await leaveSettings(page);
  return [];
}

/** A laptop is gone, and must get nothing any more. */
async function stolenLaptop(life: Life): Promise<Trace[]> {
  const { page } = life;
  const laptop = "Morvane Web on Windows";
  await life.openAt("#/workspace/chat?settings=login-devices");
  await page.getByRole("button", { name: `Sign out: ${laptop}` }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Sign out" }).click();
  await page.getByRole("button", { name: `Sign out: ${laptop}` }).waitFor({ state: "detached" });
  await leaveSettings(page);
  const isLaptop = ({ details }: { details: { device_name?: string } }) => details.device_name === laptop;
  return [{ what: "the stolen laptop", times: 0, count: ({ cloud }) => cloud?.sessions.filter(isLaptop).length ?? 1 }];
}

async function agent(life: Life): Promise<Trace[]> {
  const { page } = life;
  const name = `Helper ${life.mark()}`;
  await life.open("New chat");
  await page.locator("[data-conversation]").first().click();
  await page.getByRole("button", { name: /^Settings for/ }).click();
  await page.getByRole("dialog").getByRole("button", { expanded: false }).first().click();
  await page.getByText("New agent", { exact: true }).last().click();
  const form = page.getByRole("dialog", { name: "New agent" });
  await form.getByLabel("Name").fill(name);
  await form.getByRole("button", { name: "Create agent" }).click();
  await form.waitFor({ state: "detached" });
  await page.keyboard.press("Escape");
  return [once(`the agent “${name}”`, ({ device }) => device?.agents.filter((one) => one.name === name).length ?? 0)];
}

/** Somebody else signs in for a moment, and finds nothing of the family. */
async function guest(life: Life): Promise<Trace[]> {
  const { page } = life;
  await life.open("New chat");
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByRole("button", { name: "Sign out" }).last().click();
  await page.getByRole("textbox", { name: "Email" }).fill(`guest${life.mark()}@example.com`);
  const agrees = page.getByRole("checkbox");
  if (await agrees.count()) await agrees.check();
  await page.getByRole("button", { name: "Send me a code" }).click();
  await page.getByRole("heading", { name: "Enter the code" }).waitFor();
  await page.keyboard.type(life.home.clouds.Global.outbox.at(-1)?.code ?? "");
  await page.getByRole("heading", { name: "Add your device" }).waitFor();
  const seen = await page.locator("body").innerText();
  if (/Robin|heating|lake/i.test(seen)) throw new Error(`a guest sees what belongs to the family: ${seen}`);
  await page.getByRole("button", { name: "Sign out" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Sign out" }).click();
  await signInByPassword(page);
  return [];
}

/** What somebody types in another program stands in the journal of that computer, and its copy on the device. */
async function journal(life: Life): Promise<Trace[]> {
  const { page, computer } = life;
  const line = `tide ${spelled(life.mark())} came in`;
  await life.openAt("#/workspace/chat?settings=memory");
  const [begin, notes] = [
    page.getByRole("button", { name: "Start taking notes" }),
    page.getByRole("switch", { name: "Remember what I do on this computer" }),
  ];
  await begin.or(notes).first().waitFor();
  if (await begin.isVisible()) await begin.click();
  await notes.waitFor();
  await computer.typeElsewhere("Letter", line);
  await life.until(() => computer.journal(line).length > 0, "the journal has what was typed");
  await page.getByRole("button", { name: "Read and delete your days" }).click();
  await page.getByText(line).first().waitFor();
  await page.getByRole("button", { name: "Memory" }).first().click();
  await page.getByRole("button", { name: "Copy now" }).click();
  const copies = ({ notes: days }: Held) => (days.some((day) => day.includes(line)) ? 1 : 0);
  await life.until(() => copies(life.held()) === 1, "the device has a copy of the journal");
  await leaveSettings(page);
  return [once(`“${line}” in the journal`, () => computer.journal(line).length), once(`a copy of “${line}”`, copies)];
}

async function credits(life: Life): Promise<Trace[]> {
  const { page, home } = life;
  const cloud = home.clouds.Global;
  const { purchases } = cloud;
  const before = new Set(purchases.all);
  const made = () => purchases.all.filter((order) => !before.has(order) && order.state !== "quoted");
  await life.openAt("#/workspace/chat?settings=credits&creditsView=booster");
  await page
    .getByRole("button", { name: /^Buy .* credits$/ })
    .first()
    .click();
  await page.getByRole("button", { name: /^Pay .* with Card$/ }).click();
  await life.until(() => made().length > 0, "the order is with the cloud");
  for (const order of made()) purchases.pay(order);
  cloud.changed();
  await page.getByText("All done").waitFor();
  await page.getByRole("button", { name: "Close" }).last().click();
  await leaveSettings(page);
  const ids = made().map(({ id }) => id);
  return [
    once(
      `the payment for the credits of order ${ids[0]}`,
      (held) => held.cloud?.paymentOrders.flatMap(({ id, charges }) => (ids.includes(id) ? charges : [])).length ?? 0,
    ),
  ];
}

export const errands = {
  talk,
  record,
  paper,
  album,
  app,
  task,
  messenger,
  snapshot,
  upgrade,
  stolenLaptop,
  guest,
  agent,
  journal,
  credits,
} satisfies Record<string, Errand>;
