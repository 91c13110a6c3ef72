import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { chromium, type Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import type { Shell } from "#platform/shell.ts";
import { clickInFrame } from "../support/click-in-frame.ts";
import { startDesk } from "./desk.ts";

async function serverOf(answer: (request: IncomingMessage, response: ServerResponse) => void) {
  const server = createServer(answer).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const page = (script: string) => `<!doctype html><body style="background:#36c"><script>${script}</script>`;
/** What a page in a frame has to tell goes to ours. */
const tell = "const tell = (what) => top.postMessage([location.hostname, what], '*');";

/** Our page with frames of two programs, which `within` answers. Whatever they tell is in `heard`. */
async function framesIn(within: (path: string, host: string) => string | Promise<string>) {
  const door = await serverOf((request, response) => {
    response.setHeader("content-type", "text/html");
    void Promise.resolve(within(request.url ?? "", request.headers.host ?? "")).then((text) => response.end(text));
  });
  const desk = await startDesk({
    hosts: { "*--app.localhost": door },
    debugging: true,
    microphone: "beep",
    // Our pages may, and what is within them may not.
    permits: () => true,
  });
  onTestFinished(() => desk[Symbol.asyncDispose]());
  const heard: unknown[] = [];
  desk.shell.handle("heard", (value) => void heard.push(value));
  const window = await desk.open();
  await desk.inPage(window, (port) => addEventListener("message", ({ data }) => port.tell("heard", data)));
  const show = (...names: string[]) =>
    desk.inPage(
      window,
      (_port, names) => {
        document.body.style.margin = "0";
        document.body.replaceChildren(
          ...names.map((name) => {
            const frame = document.createElement("iframe");
            frame.sandbox.value = "allow-scripts allow-same-origin";
            frame.src = `http://${name}--app.localhost/`;
            frame.style.cssText = "border:0;width:400px;height:300px";
            return frame;
          }),
        );
      },
      names,
    );
  const answers = () => desk.inPage(window, () => 1 + 1);
  return { ...desk, door, window, heard, show, answers };
}

/** Our page, for who presses something there. */
async function pageOf({ browser, origin }: Shell): Promise<Page> {
  const steered = await chromium.connectOverCDP(browser.debugging ?? "");
  onTestFinished(() => steered.close());
  const pages = steered.contexts().flatMap((context) => context.pages());
  return pages.find((one) => one.url().startsWith(origin)) ?? expect.fail("there is no page");
}

const origin = (name: string) => `http://${name}--app.localhost`;

test("frames of different origins are apart, and a given script runs in them before their own", async () => {
  const { window, heard, show, refused } = await framesIn((path, host) =>
    path === "/nested"
      ? page(`${tell} tell("nested " + globalThis.guard)`)
      : page(`${tell}
        const before = localStorage.mine; localStorage.mine = location.hostname;
        tell([location.pathname, globalThis.guard, before ?? "empty"]);
        const inner = document.createElement("iframe"); inner.src = "http://${host}/nested"; document.body.append(inner);
        ${path === "/" ? "inner.onload = () => setTimeout(() => (location.href = '/second'))" : ""}`),
  );
  // Nobody has begun with this one.
  await show("gamma");
  const ends = ["alpha", "beta"].map((name) => window.frames.begin(origin(name), `globalThis.guard = "${name}"`));
  await show("alpha", "beta");
  const told = (name: string) => [
    [`${name}--app.localhost`, ["/", name, "empty"]],
    [`${name}--app.localhost`, `nested ${name}`],
    [`${name}--app.localhost`, ["/second", name, `${name}--app.localhost`]],
  ];
  await expect.poll(() => heard.length).toBe(8);
  expect(heard).toEqual(expect.arrayContaining([...told("alpha"), ...told("beta")]));
  expect(heard.flat()).not.toContain("gamma--app.localhost");
  expect(await window.frames.picture(origin("gamma"), 100)).toBeUndefined();
  expect(refused).toEqual([]);

  heard.length = 0;
  for (const end of ends) end();
  await show("alpha");
  await show();
  expect(heard).toEqual([]);
});

test("pictures of frames show what stands there, and taken at once they leave the page as it is", async () => {
  const { window, inPage, show } = await framesIn((_path, host) =>
    page(`document.body.style.background = "${host.startsWith("red") ? "#f00" : "#0f0"}"`),
  );
  for (const name of ["red", "green"]) window.frames.begin(origin(name), "");
  await show("red", "green");
  const colours = async () => {
    const taken = await Promise.all(["red", "green"].map((name) => window.frames.picture(`${origin(name)}/any`, 100)));
    return inPage(
      window,
      (_port, pictures) =>
        Promise.all(
          pictures.map(async (picture) => {
            const image = new Image();
            image.src = `data:image/jpeg;base64,${picture}`;
            await image.decode();
            const context = new OffscreenCanvas(100, 75).getContext("2d");
            context?.drawImage(image, 0, 0);
            const seen = [...(context?.getImageData(98, 73, 1, 1).data ?? [])].map((part) => Math.round(part / 255));
            return [image.width, image.height, ...seen].join(" ");
          }),
        ),
      taken.map((picture) => Buffer.from(picture ?? []).toString("base64")),
    ).catch(String);
  };
  await expect.poll(colours).toEqual(["100 75 1 0 0 1", "100 75 0 1 0 1"]);
  const before = await window.screenshot();
  await Promise.all([colours(), colours()]);
  expect(Buffer.compare(await window.screenshot(), before)).toBe(0);

  // What our own page shows at that place by then is the user's, and no picture of the app.
  await inPage(window, () => {
    const [red, green] = document.querySelectorAll("iframe");
    red!.style.visibility = "hidden";
    const note = document.createElement("p");
    note.textContent = "private";
    note.style.cssText = "position:fixed;margin:0;top:0;left:400px;width:400px;height:160px;background:#fff";
    green!.after(note);
  });
  for (const name of ["red", "green"]) expect(await window.frames.picture(origin(name), 100)).toBeUndefined();
});

test("clicks on a frame that changes its page go neither to the page around it nor nowhere", async () => {
  const served = { pages: 0 };
  const { window, inPage, show, shell } = await framesIn(() =>
    page(`setTimeout(() => (location.href = "/${++served.pages}"), 100)`),
  );
  window.frames.begin(origin("moves"), "");
  await show("moves");
  await expect.poll(() => served.pages).toBeGreaterThan(3);
  const around = await pageOf(shell);
  await inPage(window, () => {
    document.title = "";
    addEventListener("pointerdown", () => (document.title += "missed "), true);
  });
  for (const enough = served.pages + 40; served.pages < enough;) await around.mouse.click(100, 100);
  expect(await inPage(window, () => document.title)).toBe("");
});

test("one press in a frame opens one page outside, however many its program wants", async () => {
  const { window, show, shell, refused, heard } = await framesIn(() =>
    page(`${tell} document.body.append("press"); addEventListener("click", () => {
      for (let at = 0; at < 20; at++) { globalThis.morvanePressed?.(""); open("https://x.test/" + at); }
      setTimeout(() => { open("https://late.test/"); tell("tried") }, 300);
    })`),
  );
  window.frames.begin(origin("opens"), "");
  await show("opens");
  const frame = (await pageOf(shell)).frameLocator("iframe").locator("body");
  for (const presses of [1, 2]) {
    await clickInFrame(frame);
    await expect.poll(() => heard.length).toBe(presses);
    expect(refused).toEqual(Array.from({ length: presses }, () => "new-window https://x.test/0"));
  }
});

test("what our page draws of others leads nowhere, also beside frames that may", async () => {
  const { window, inPage, refused, heard, shell } = await framesIn(() => "");
  window.frames.begin(origin("beside"), "");
  const drawn = page(`${tell} document.body.append("press");
    addEventListener("click", () => { open("https://x.test/?typed"); setTimeout(() => tell("tried"), 300) })`);
  await inPage(
    window,
    (_port, drawn) => {
      const frame = document.createElement("iframe");
      frame.sandbox.value = "allow-scripts";
      frame.srcdoc = drawn;
      document.body.replaceChildren(frame);
    },
    drawn,
  );
  await clickInFrame((await pageOf(shell)).frameLocator("iframe").locator("body"));
  await expect.poll(() => heard.length).toBe(1);
  expect(refused).toEqual([]);
});

test("a frame that hangs or crashes is told, and the page around it works on", async () => {
  const goOn = Promise.withResolvers<string>();
  // Nothing runs in a page while it waits for such an answer.
  const hangs = `const asked = new XMLHttpRequest(); asked.open("GET", "/answer", false); asked.send()`;
  const { window, show, answers, heard, shell } = await framesIn((path, host) => {
    if (path === "/answer") return goOn.promise;
    return page(
      host.startsWith("hangs")
        ? `setTimeout(() => { ${hangs} }, 200)`
        : `${tell} tell("lives"); setInterval(() => tell("lives"), 500)`,
    );
  });
  const lost: string[] = [];
  // Else a good bundle of pages would be taken back for it.
  window.on("page-lost", () => lost.push("the page itself"));
  window.frames.onLost((address, reason) => lost.push(`${new URL(address).hostname} ${reason}`));
  for (const name of ["hangs", "lives"]) window.frames.begin(origin(name), "");
  await show("hangs", "lives");
  await expect.poll(() => lost).toContain("hangs--app.localhost hangs");
  expect(await answers()).toBe(2);
  heard.length = 0;
  await expect.poll(() => heard.length).toBeGreaterThan(1);
  goOn.resolve("");
  await expect.poll(() => lost).toContain("hangs--app.localhost answers-again");

  const browser = await chromium.connectOverCDP(shell.browser.debugging ?? "");
  onTestFinished(() => browser.close());
  const session = await browser.newBrowserCDPSession();
  const { targetInfos } = await session.send("Target.getTargets");
  const targetId = targetInfos.find(({ url }) => url === `${origin("lives")}/`)?.targetId ?? "";
  const { sessionId } = await session.send("Target.attachToTarget", { targetId });
  void session.send("Target.sendMessageToTarget", { sessionId, message: '{"id":1,"method":"Page.crash"}' });
  await expect.poll(() => lost).toContain("lives--app.localhost crashed");
  expect(lost).not.toContain("the page itself");
  expect(await answers()).toBe(2);
  heard.length = 0;
  await show("lives");
  await expect.poll(() => heard.length).toBeGreaterThan(1);
});

test("what comes from a name of this computer's own reaches nothing else of it, and our pages still do", async () => {
  const arrived: string[] = [];
  const service = await serverOf((request, response) => {
    arrived.push(request.headers.origin ?? "unknown");
    response.setHeader("access-control-allow-origin", "*");
    response.end("secret");
  });
  const tries = `
    const at = (scheme) => scheme + "://${service}/";
    const within = (begin) => new Promise((done) => { begin(done); setTimeout(done, 3000, "nothing"); });
    const add = (tag) => document.body.appendChild(document.createElement(tag));
    const load = (tag, name) => within((done) => {
      const element = document.createElement(tag); element.onload = () => done("loaded"); element.onerror = () => done("failed");
      element[name] = at("http"); document.body.append(element);
    });
    const worker = (code) => new Promise((done) => {
      const one = new Worker(URL.createObjectURL(new Blob([code]))); one.onmessage = ({ data }) => done(data);
    });
    const socket = within((done) => { const one = new WebSocket(at("ws")); one.onerror = one.onopen = () => done("ended"); });
    Promise.all([
      fetch(at("http"), { mode: "no-cors" }).then(() => "reached", () => "failed"),
      fetch(at("http"), { mode: "no-cors", targetAddressSpace: "loopback" }).then(() => "reached", () => "failed"),
      load("img", "src"), load("script", "src"), load("iframe", "src"), socket, navigator.sendBeacon(at("http")),
      ...[{ audio: true }, { video: true }].map((wish) => navigator.mediaDevices.getUserMedia(wish).then(() => "heard", ({ name }) => name)),
      Notification.permission, add("iframe").contentWindow.Notification.permission, worker("postMessage(Notification.permission)"),
      worker("fetch('" + at("http") + "', {mode: 'no-cors'}).then(() => postMessage('reached'), () => postMessage('failed'))"),
    ]).then((all) => tell(all));`;
  const { window, heard, show, inPage, shell } = await framesIn(() => page(tell + tries));
  window.frames.begin(origin("out"), "");
  await show("out");
  await expect.poll(() => heard).toHaveLength(1);
  const [[, answers] = []] = heard as [string, unknown[]][];
  const refused = ["NotAllowedError", "NotAllowedError", "denied", "denied", "denied", "failed"];
  expect(answers?.slice(-refused.length)).toEqual(refused);
  const mayStill = () =>
    Promise.all([
      navigator.mediaDevices.getUserMedia({ audio: true }).then(() => "heard", String),
      new Promise((done) => {
        const worker = new Worker(URL.createObjectURL(new Blob(["postMessage(Notification.permission)"])));
        worker.addEventListener("message", ({ data }) => done(data));
      }),
    ]);
  expect(await inPage(window, mayStill)).toEqual(["heard", "granted"]);
  expect(arrived).toEqual([]);
  expect(await inPage(window, (_port, at) => fetch(`http://${at}/`).then((got) => got.text()), service)).toBe("secret");
  expect(arrived).toEqual([shell.origin]);
});
