import { expect, test } from "vitest";
import { spreadAddress } from "./spread-address.ts";

const camera = { host: "", port: "554", path: "", username: "", password: "" };
const folder = { host: "", port: "445", root: "/", username: "", secret: "" };

type Form = Parameters<typeof spreadAddress>[0];

test.each<[string, Form, object]>([
  [" 192.168.1.20 ", camera, { host: "192.168.1.20" }],
  ["１９２．１６８．１．２０：８５５４", camera, { host: "192.168.1.20", port: "8554" }],
  ["fd00::20", camera, { host: "fd00::20" }],
  ["[fd00::20]:8554", camera, { host: "fd00::20", port: "8554" }],
  [
    "rtsp://ann:p%40ss:1@192.168.1.20/live?channel=1&kind=0",
    { ...camera, port: "1" },
    { host: "192.168.1.20", port: "554", path: "/live?channel=1&kind=0", username: "ann", password: "p@ss:1" },
  ],
  ["http://octopi.local:5000/", { host: "", port: "80" }, { host: "octopi.local", port: "5000" }],
  ["http://octopi.local", { host: "", port: "5000" }, { host: "octopi.local", port: "80" }],
  ["\\\\nas\\Photos of Ann", folder, { host: "nas", root: "/Photos of Ann" }],
  ["\\\\nas\\照片（100%）", folder, { host: "nas", root: "/照片（100%）" }],
  ["smb://ann@nas.local/My%20photos", folder, { host: "nas.local", root: "/My photos", username: "ann" }],
  ["what is this?/", folder, { host: "what is this?/" }],
])("the parts of %j have fields of their own", (host, form, parts) => {
  expect(spreadAddress({ ...form, host })).toEqual({ ...form, ...parts });
});
