import { afterAll, beforeAll, expect, test } from "vitest";
import { startDesk, type Desk } from "./desk.ts";

let desk: Desk;
beforeAll(async () => {
  desk = await startDesk();
});
afterAll(() => desk[Symbol.asyncDispose]());

test("pages ask the host in every way", async () => {
  const { shell, inPage } = desk;
  shell.handle("echo", async (value, { window }) => ({ value, role: window.role }));
  shell.handle("long", () => "x".repeat(1_000_000));
  shell.handle("fail", () => {
    throw new Error("no luck");
  });
  const told: unknown[] = [];
  shell.handle("tell", (value) => void told.push(value));
  const window = await desk.open({ start: { text: "</script>\u2028" } });

  const answers = await inPage(window, async (port) => {
    port.tell("tell", 1);
    return {
      start: port.start,
      asked: await port.request("echo", { a: ["ä", null] }),
      now: port.requestNow("echo", 5),
      long: ((await port.request("long")) as string).length,
      failed: await port.request("fail").catch((error: unknown) => String(error)),
      failedNow: (() => {
        try {
          return port.requestNow("fail");
        } catch (error) {
          return String(error);
        }
      })(),
    };
  });
  expect(answers).toEqual({
    start: { text: "</script>\u2028" },
    asked: { value: { a: ["ä", null] }, role: "main" },
    now: { value: 5, role: "main" },
    long: 1_000_000,
    failed: "Error: no luck",
    failedNow: "Error: no luck",
  });
  expect(told).toEqual([1]);
});

test("20 MB go both ways, and a stream ends when its page goes", async () => {
  const { shell, inPage } = desk;
  const bytes = new Uint8Array(20_000_000).fill(7);
  const ended = Promise.withResolvers<string>();
  shell.serve("/bytes", async (request, from) =>
    request.method === "POST"
      ? new Response(`${(await request.bytes()).reduce((sum, byte) => sum + byte, 0)} ${from?.window.role}`)
      : new Response(bytes),
  );
  shell.serve("/events", (request) => {
    request.signal.addEventListener("abort", () => ended.resolve("ended"));
    return new Response(new ReadableStream({ start: (stream) => stream.enqueue(new TextEncoder().encode("first")) }));
  });
  const window = await desk.open();
  const sent = await inPage(window, async (port) => {
    const got = new Uint8Array(await (await port.fetch("/bytes")).arrayBuffer());
    const echoed = await (await port.fetch("/bytes", { method: "POST", body: got })).text();
    const { value } = await (await fetch("/events")).body!.getReader().read();
    return { echoed, first: new TextDecoder().decode(value) };
  });
  expect(sent).toMatchObject({ echoed: "140000000 main", first: "first" });
  window.reload();
  expect(await ended.promise).toBe("ended");
});

test("a page that hangs gives way to a reload, and nobody is told that it crashed", async () => {
  const { inPage } = desk;
  const window = await desk.open();
  let lost = 0;
  window.on("page-lost", () => lost++);
  void inPage(window, () => {
    for (;;);
  });
  const loaded = new Promise((resolve) => window.on("loaded", resolve));
  window.reload();
  await loaded;
  expect([await inPage(window, () => document.readyState), lost]).toEqual(["complete", 0]);
});

test("a page that asks at once while the next one is on its way doesn't keep it from coming", async () => {
  const { shell, inPage } = desk;
  shell.handle("late", () => "answer");
  const window = await desk.open();
  await inPage(window, (port) => {
    addEventListener("beforeunload", () =>
      setTimeout(() => {
        // By then the next page has been sent, and waits for this one to make way.
        for (const end = Date.now() + 300; Date.now() < end;);
        port.requestNow("late");
      }),
    );
  });
  const loaded = new Promise((resolve) => window.on("loaded", resolve));
  window.reload();
  await loaded;
  expect(await inPage(window, () => document.title)).toBe("Test");
});

test("embedded frames get neither a port nor what the host serves to pages", async () => {
  const { shell, inPage } = desk;
  const served: string[] = [];
  shell.serve("/secret", (request) => {
    served.push(request.url);
    return new Response("secret");
  });
  const window = await desk.open();
  const seen = await inPage(window, async () => {
    const frame = document.createElement("iframe");
    frame.sandbox.add("allow-scripts");
    frame.srcdoc = `<script>
      const names = Object.getOwnPropertyNames(window).filter((name) => name.startsWith("shell-"));
      fetch("${location.origin}/secret", { mode: "no-cors" }).then((r) => r.text(), () => "refused")
        .then((text) => parent.postMessage({ names, text }, "*"));
    </script>`;
    const told = new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data), { once: true }));
    document.body.append(frame);
    return told;
  });
  expect(seen).toEqual({ names: [], text: "" });
  expect(served).toEqual([]);
});

test("a page stays where it is and opens no windows; the host hears what it wanted", async () => {
  const { shell, inPage, refused } = desk;
  const window = await desk.open();
  refused.length = 0;
  await inPage(window, () => {
    const click = (href: string, target: string) => {
      const link = document.body.appendChild(document.createElement("a"));
      Object.assign(link, { href, target });
      // The button for the menu follows no link.
      link.dispatchEvent(new MouseEvent("auxclick", { button: 2, bubbles: true, cancelable: true }));
      link.click();
    };
    location.href = "https://example.com/left";
    location.href = "mailto:someone@example.com";
    globalThis.open("https://example.com/opened");
    click("https://example.com/clicked", "_blank");
    click("/other.html", "_self");
    const form = document.body.appendChild(document.createElement("form"));
    Object.assign(form, { action: "https://example.com/form", target: "_blank" });
    form.submit();
  });
  await expect.poll(() => refused.length).toBe(6);
  expect(refused.sort()).toEqual([
    "navigation http://app.morvane.localhost/other.html",
    "navigation https://example.com/left",
    "navigation mailto:someone@example.com",
    "new-window https://example.com/clicked",
    "new-window https://example.com/form?",
    "new-window https://example.com/opened",
  ]);
  expect(shell.windows).toContain(window);
  expect(await inPage(window, () => location.pathname)).toBe("/index.html");

  // What the page only wished for must not make the close of its window look like a way to another page.
  const asked = new Promise((resolve) => window.on("close", resolve));
  await inPage(window, () => void setTimeout(() => globalThis.close()));
  await asked;
});

test("the browser's own menu opens only where one can write, copy or save", async () => {
  const { inPage } = desk;
  const window = await desk.open();
  const opensAt = await inPage(window, () => {
    document.body.innerHTML = `<p>words</p><textarea></textarea><div contenteditable><b>note</b></div><img>
      <a id="out" href="https://example.com"><i>out</i></a><a id="in" href="/index.html#/chat">in</a>`;
    const opens = (place: string) =>
      document.querySelector(place)!.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }));
    const places = ["p", "textarea", "b", "img", "#out i", "#in"].filter(opens);
    getSelection()!.selectAllChildren(document.querySelector("p")!);
    return [...places, opens("p")];
  });
  expect(opensAt).toEqual(["textarea", "b", "img", "#out i", true]);
});
