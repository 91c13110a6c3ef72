import { expect, test } from "vitest";
import { EventFrames } from "./event-frames.ts";

test("events come out whole however their bytes arrive", () => {
  const stream = [
    'event: scan\r\ndata: {"text":"Grü\r\ndata: ße"}\r\n\r\n',
    "data: 1\n\n",
    "event: progress\ndata: {damaged\n\n",
    ": a remark\nid: 7\nevent: done \n\n",
    'event:told\ndata:{"a":1}\n\n',
    "event: cut\ndata: 1\n",
  ].join("");
  const bytes = new TextEncoder().encode(stream);
  for (const step of [1, 3, bytes.length]) {
    const frames = new EventFrames();
    const events = Array.from({ length: Math.ceil(bytes.length / step) }, (_, at) =>
      frames.read(bytes.subarray(at * step, (at + 1) * step)),
    );
    expect(events.flat()).toEqual([
      { event: "scan", data: { text: "Grüße" } },
      { event: "done", data: undefined },
      { event: "told", data: { a: 1 } },
    ]);
  }
});
