import { expect, test } from "vitest";
import { OfficeLabels } from "./labels.ts";

test("names and signs that stand still write nothing into the page", () => {
  const layer = document.createElement("div");
  const labels = new OfficeLabels(layer);
  const content = (name: string) => ({ name, accent: "#14586C", state: "thinking" as const });
  labels.set(new Map(["anna", "ben", "cleo"].map((id) => [id, content(id)])));
  const frame = (x: number) => {
    labels.place(new Map([x, 40].map((left, index) => [index ? "ben" : "anna", { x: left + 0.1, y: 60 }])));
    const point = { x: 10.2, y: 9 };
    labels.say([
      { id: "speaker", label: "💬", point },
      { id: "far", label: "!", point: null },
    ]);
  };
  frame(300);
  const watcher = new MutationObserver(() => undefined);
  watcher.observe(layer, { attributes: true, childList: true, characterData: true, subtree: true });
  for (let index = 0; index < 1000; index++) frame(300);
  expect(watcher.takeRecords()).toHaveLength(0);
  frame(304);
  expect(watcher.takeRecords().map(({ target }) => target.textContent)).toEqual(["anna🧠"]);
});

test("in a large team only who is chosen, pointed at, or has something to show is marked", () => {
  const layer = document.createElement("div");
  const labels = new OfficeLabels(layer);
  const ids = Array.from({ length: 20 }, (_, index) => `a${index}`);
  const states = ["clarify", "error", "tool"] as const;
  labels.set(new Map(ids.map((id, index) => [id, { name: id, accent: "#14586C", state: states[index] ?? "idle" }])));
  const seen = () => {
    labels.place(new Map(ids.map((id, index) => [id, { x: index * 90, y: 60 }])));
    const shown = [...layer.querySelectorAll("[data-office-resident-identity]:not([hidden])")];
    return shown.map((label) =>
      [...label.children].map((part) => ((part as HTMLElement).hidden ? "" : part.textContent)).join(""),
    );
  };
  expect(seen()).toEqual(["❓", "⚠️", "🛠️"]);
  labels.select("a5");
  labels.hover("a0");
  labels.setNews(
    new Map([
      ["a7", "done"],
      ["a8", "error"],
    ]),
  );
  expect(seen()).toEqual(["a0❓", "⚠️", "🛠️", "a5", "✅", "⚠️"]);
});

test("among the buttons around somebody only their own name is seen", () => {
  const layer = document.createElement("div");
  const labels = new OfficeLabels(layer);
  const places = { asked: [300, 300], beside: [360, 230], under: [200, 330], corner: [400, 400], away: [300, 120] };
  const content = (name: string) => ({ name, accent: "#14586C", state: "idle" as const });
  labels.set(new Map(Object.keys(places).map((id) => [id, content(id)])));
  const seen = () => {
    labels.place(new Map(Object.entries(places).map(([id, [x = 0, y = 0]]) => [id, { x, y }])));
    return [...layer.querySelectorAll("[data-office-resident-identity]:not([hidden])")].map((one) => one.textContent);
  };
  labels.surround({ id: "asked", left: 182, top: 182, width: 236, height: 236 });
  expect(seen()).toEqual(["asked", "corner", "away"]);
  const own = () => layer.querySelector<HTMLElement>("[data-office-resident-identity=asked]")!.style.transform;
  expect(own()).toContain("translate(300px, 273px)");
  places.asked = [300, 240];
  seen();
  // Its head is behind the upper button.
  expect(own()).toContain("translate(300px, 155px)");
  labels.surround(null);
  expect(seen()).toEqual(Object.keys(places));
});
