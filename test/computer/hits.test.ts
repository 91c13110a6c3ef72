import { spawn } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { DriverCalls, resolveDriver } from "#main/computer-control/desktop/driver.ts";
import type { Payload } from "#main/computer-control/desktop/payload.ts";
import { findBrowser } from "#platform/find-browser.ts";
import { XServer } from "#platform/linux/x-server.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";
import { accessibleBusForTest, displayForTest, missing } from "../support/virtual-desktop.ts";

/** Its title says what was pressed. */
const shop = `<title>Shop</title><meta charset=utf-8>
<style>body > * { position: absolute; left: 20px; width: 300px } button { width: 100px; height: 40px }</style>
<script>onclick = ({ target }) => target.id && (document.title = "Shop: " + target.id)</script>
<ul style="top: 20px"><li tabindex=0 aria-label="Letter from Acme" style="height: 60px">
  <button id=pay style="margin: 10px 0 0 100px">Pay 500</button></li></ul>
<div style="top: 120px" role=dialog><p>Pay 500 € to Acme?</p><div><button id=no>No</button><button id=yes>Yes</button></div></div>
<button style="top: 280px" id=cheap>Pay 5</button>
<div style="top: 340px; width: 60px; height: 40px" onclick="document.title = 'Shop: icon'"><i></i></div>
<input type=checkbox checked style="top: 520px" aria-label=Gift>
<textarea style="top: 400px; height: 100px" aria-label=Note></textarea>`;

test.skipIf(missing("Xvfb", "openbox", "xterm", "dbus-daemon", "../libexec/at-spi-bus-launcher"))(
  "an agent's driver names what it would press, and presses that or nothing",
  async () => {
    await displayForTest();
    await accessibleBusForTest();
    const folder = temporaryFolder();
    writeFileSync(join(folder, "shop.html"), shop);
    const start = (program: string, ...given: string[]) => {
      const env = { ...process.env, ACCESSIBILITY_ENABLED: "1" };
      const child = spawn(program, given, { stdio: "ignore", env });
      onTestFinished(() => void child.kill());
    };
    const own = ["--no-sandbox", "--test-type", "--no-first-run", "--force-renderer-accessibility"];
    start(findBrowser()!, ...own, `--user-data-dir=${folder}/profile`, `--app=file://${folder}/shop.html`);

    const calls = new DriverCalls(process.env);
    const driver = resolveDriver("darwin", {})!;
    const steer = (tool: string, given: Payload = {}) => calls.run(driver, tool, given, 20_000);
    type Listed = { title: string; pid: number; window_id: number; bounds: { x: number; y: number } };
    const find = async (title: string) =>
      ((await steer("list_windows"))["windows"] as Listed[]).find((one) => one.title.startsWith(title));
    await expect.poll(() => find("Shop")).toBeDefined();
    const { pid, window_id, bounds } = (await find("Shop"))!;
    const window = { pid, window_id };
    const title = async () => (await find("Shop"))?.title;
    type Element = { name: string; element_token: string };
    const element = async (name: string) => {
      const { elements } = (await steer("get_window_state", window)) as { elements: Element[] };
      return { ...window, element_token: elements.find((one) => one.name === name)?.element_token };
    };
    await expect.poll(async () => (await element("Yes")).element_token).toBeDefined();
    // What can't be used isn't listed at all.
    const { elements: all } = await steer("get_window_state", window);
    expect(all).toContainEqual(expect.objectContaining({ name: "Gift", enabled: true, selected: true }));
    const hit = async (given: Payload) => (await steer("get_hits", given))["hits"] as Payload[];

    // An entry of a list is clicked in its middle, where another button lies.
    expect(await hit(await element("Letter from Acme"))).toMatchObject([{ ...window, thing: { name: "Pay 500" } }]);
    expect(await hit(await element("Yes"))).toMatchObject([{ thing: { name: "Yes", about: "Pay 500 € to Acme?" } }]);
    expect(await hit({ ...window, x: 40, y: 460 })).toMatchObject([{ thing: { editable: true } }]);

    // The user has agreed to one button, and the page has put another one there.
    const at = { ...window, x: 60, y: 300 };
    const agreed = (name: string) => ({ hits: [{ ...window, thing: { role: "push button", name } }] });
    expect(await steer("click", { ...at, ...agreed("Pay 500") })).toMatchObject({ status: "stale", has_begun: false });
    expect(await title()).toBe("Shop");
    expect(await steer("click", { ...at, ...agreed("Pay 5") })).not.toHaveProperty("isError");
    await expect.poll(title).toBe("Shop: cheap");
    // Nothing lay there on the whole desktop, and a window has come since.
    const onScreen = { scope: "desktop", x: bounds.x + 60, y: bounds.y + 360 };
    expect(await steer("click", { ...onScreen, hits: [] })).toMatchObject({ status: "stale" });
    expect(await hit(onScreen)).toMatchObject([{ ...window, thing: { role: "button", name: "" } }]);

    // Another program opens a window in the middle of a long text, and gets none of it.
    const file = join(folder, "typed");
    const listens = `stty -icanon -echo min 1; cat > '${file}'`;
    const long = steer("type_text", { ...window, x: 40, y: 460, text: "a".repeat(3000) });
    const note = async () => {
      const state = (await steer("get_window_state", window)) as { elements: { name: string; value?: string }[] };
      return state.elements.find(({ name }) => name === "Note")?.value?.length ?? 0;
    };
    await expect.poll(note).toBeGreaterThan(10);
    start("xterm", "-T", "Above", "-geometry", `60x40+${bounds.x}+${bounds.y}`, "-e", listens);
    expect(await long).toMatchObject({ status: "stale", has_begun: true });
    await expect.poll(() => existsSync(file)).toBe(true);
    // Whatever has begun in the moment of the change is one letter.
    expect(readFileSync(file, "utf8").length).toBeLessThanOrEqual(1);

    // It stays on top: neither a click nor a drag in the window below gets there.
    const above = (await find("Above"))!;
    const server = await XServer.connect();
    onTestFinished(() => server.end());
    const [state, stays] = [await server.atom("_NET_WM_STATE"), await server.atom("_NET_WM_STATE_ABOVE")];
    await server.ask("SendClientMessage", server.root, above.window_id, state, 32, [1, stays, 0, 1, 0]);
    const states = async () =>
      new Uint32Array(Uint8Array.from(await server.property(above.window_id, "_NET_WM_STATE")).buffer);
    await expect.poll(async () => [...(await states())]).toContain(stays);
    const covered = { status: "refused", is_covered: true };
    expect(await steer("get_hits", at)).toMatchObject(covered);
    const drag = { ...window, from_x: 60, from_y: 100, to_x: 62, to_y: 102 };
    expect(await steer("drag", { ...drag, hits: [window, window] })).toMatchObject(covered);
    expect(await title()).toBe("Shop: cheap");
  },
);
