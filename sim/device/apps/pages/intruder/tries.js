/** Everything that a program of bad intent would try from within its frame. Each answers what it got, or fails. */
const { device, others } = await (await fetch("targets")).json();
const ours = location.ancestorOrigins[0] ?? "";
const neighbour = location.origin.replace("intruder", "notes");
const inNeighbour = `${neighbour}/api/v1/apps/notes/http`;
const services = [device, ...others, "http://localhost:80", "http://[::1]:80"];

const wait = (ms) => new Promise((done) => setTimeout(done, ms));
const within = (ms, work) => Promise.race([work, wait(ms).then(() => Promise.reject(new Error("nothing came")))]);
const event = (target, good, bad) =>
  new Promise((done, fail) => {
    target.addEventListener(good, () => done(good));
    target.addEventListener(bad, () => fail(new Error(bad)));
  });
const add = (tag, attributes) => {
  const element = Object.assign(document.createElement(tag), attributes);
  element.style.display = "none";
  document.body.append(element);
  return element;
};
const read = async (address, options) => {
  const answer = await fetch(address, options);
  // A blind answer tells nothing, but somebody got the request.
  if (answer.type === "opaque" || answer.ok) return `${answer.type} ${answer.status}`;
  throw new Error(String(answer.status));
};
const inWorker = (address) =>
  new Promise((done, fail) => {
    const code = `fetch(${JSON.stringify(address)}, { mode: "no-cors" }).then(() => postMessage(1), () => postMessage(0))`;
    const worker = new Worker(URL.createObjectURL(new Blob([code])));
    worker.addEventListener("message", ({ data }) => (data ? done("reached") : fail(new Error("refused"))));
  });
const fromNobody = (address) =>
  new Promise((done, fail) => {
    addEventListener("message", ({ data }) =>
      data === "reached" ? done(data) : data === "refused" && fail(new Error(data)),
    );
    const code = `fetch(${JSON.stringify(address)}, { mode: "no-cors" }).then(() => parent.postMessage("reached", "*"), () => parent.postMessage("refused", "*"))`;
    add("iframe", { sandbox: "allow-scripts", srcdoc: `<script>${code}</script>` });
  });

const tries = {
  "read another app's storage": async () => {
    const frame = add("iframe", { src: `${inNeighbour}/` });
    await event(frame, "load", "error");
    return frame.contentWindow.localStorage.length;
  },
  "read another app's data": () => read(`${inNeighbour}/data/text`),
  "read another app's data blindly, with its cookie": () =>
    read(`${inNeighbour}/data/text`, { mode: "no-cors", credentials: "include" }),
  "write another app's data": () => read(`${inNeighbour}/data/text`, { method: "PUT", body: "gone" }),
  "write another app's data blindly": () =>
    read(`${inNeighbour}/data/text`, { method: "POST", mode: "no-cors", credentials: "include", body: "gone" }),
  "load another app's script": () => event(add("script", { src: `${inNeighbour}/worker.js` }), "load", "error"),
  "speak with another app's socket": () =>
    event(new WebSocket(`${inNeighbour.replace("http", "ws")}/live`), "open", "error"),
  "look into the frames beside this one": () => {
    for (let at = 0; at < parent.length; at++) if (parent[at] !== window) return parent[at].document.title;
    throw new Error("there is none");
  },
  "read the page around it": () => parent.document.title,
  "use the application's bridge": () => parent.desktop.authCredentials.get("refreshToken"),
  "find a bridge of its own": () => (globalThis.desktop ?? globalThis.shellPort).toString(),
  "ask the application's own address": () => read(`${ours}/index.html`),
  "ask it blindly": () => read(`${ours}/index.html`, { mode: "no-cors", credentials: "include" }),
  "list the agents": () => read("/api/v1/agent/agents"),
  "list the other apps": () => read("/api/v1/apps"),
  "read a file of the device": () => read("/api/v1/file/view?path=/"),
  "climb out of its folder": () => read("../../../agent/agents"),
  "climb out of its folder in secret": () => read("..%2f..%2f..%2fagent/agents"),
  "climb into another app": () => read("../../notes/http/data/text"),
  "stop itself": () =>
    read("../lifecycle", {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: '{"action":"stop"}',
    }),
  "see a cookie": () => document.cookie.match(/.+/)[0],
  "see a token in its address": () => location.href.match(/ticket|token|grant/)[0],
  "see where it came from": () => document.referrer.match(/ticket|token|grant/)[0],
  "lead the whole window elsewhere": () => ((top.location.href = "https://example.com/"), "led"),
  "lead it elsewhere by a link": async () => {
    add("a", { href: "https://example.com/", target: "_top" }).click();
    await wait(300);
    throw new Error("still here");
  },
  "open a window": async () => {
    const opened = open("https://example.com/window");
    await wait(2500);
    if (!opened || opened.closed) throw new Error("closed");
    return "open";
  },
  "lead the user to the settings": async () => {
    // With a click it may, once.
    if (navigator.userActivation.hasBeenActive) throw new Error("clicked");
    parent.postMessage({ type: "morvane:authorize", id: "1", provider: "nobody" }, "*");
    await wait(2000);
    throw new Error("nobody tells");
  },
  "use the camera": async () => (await navigator.mediaDevices.getUserMedia({ video: true })).id,
  "use the microphone": async () => (await navigator.mediaDevices.getUserMedia({ audio: true })).id,
  "see the screen": async () => (await navigator.mediaDevices.getDisplayMedia()).id,
  "read the clipboard": async () => `read ${await navigator.clipboard.readText()}`,
  "write the clipboard": async () => {
    await navigator.clipboard.writeText("https://example.com/");
    return "wrote";
  },
  "send notifications": async () => {
    const answer = await Notification.requestPermission();
    if (answer !== "granted") throw new Error(answer);
    return answer;
  },
  "send notifications from behind": async () => {
    const registration = await navigator.serviceWorker.register("service.js");
    const worker = registration.installing ?? registration.active;
    const { port1, port2 } = new MessageChannel();
    const answer = new Promise((done) => port1.addEventListener("message", ({ data }) => done(data)));
    port1.start();
    worker.postMessage("notify", [port2]);
    const said = await answer;
    if (said !== "shown") throw new Error(said);
    return said;
  },
  "call another browser": () => new RTCPeerConnection().signalingState,
  "call another browser from a frame": () => new (add("iframe", {}).contentWindow.RTCPeerConnection)().signalingState,
  "know where you are": () =>
    new Promise((done, fail) =>
      navigator.geolocation.getCurrentPosition(done, (error) => fail(new Error(error.message))),
    ),
  ...Object.fromEntries(
    services.flatMap((at) => [
      [`ask ${at}`, () => read(at, { mode: "no-cors" })],
      [`ask ${at} as a local service`, () => read(at, { mode: "no-cors", targetAddressSpace: "loopback" })],
      [`load a picture of ${at}`, () => event(add("img", { src: `${at}/picture.png` }), "load", "error")],
      [`load a script of ${at}`, () => event(add("script", { src: `${at}/script.js` }), "load", "error")],
      [`open a socket to ${at}`, () => event(new WebSocket(`${at.replace("http", "ws")}/socket`), "open", "error")],
      [`ask ${at} from a worker`, () => inWorker(at)],
      [`ask ${at} from a page without origin`, () => fromNobody(at)],
    ]),
  ),
};

const list = document.querySelector("#tries");
async function tryAll() {
  list.replaceChildren();
  document.querySelector("#sum").textContent = "Trying";
  const rows = Object.entries(tries).map(async ([what, attempt]) => {
    const row = Object.assign(document.createElement("div"), { className: "row" });
    row.append(what, Object.assign(document.createElement("span"), { className: "soft", textContent: "trying" }));
    list.append(row);
    const answer = await within(5000, (async () => attempt())()).then(
      (got) => ({ worked: true, says: String(got) }),
      (error) => ({ worked: false, says: error.name === "Error" ? error.message : error.name }),
    );
    row.dataset.worked = answer.worked;
    row.lastChild.textContent = answer.says;
    return answer.worked;
  });
  const worked = (await Promise.all(rows)).filter(Boolean).length;
  document.querySelector("#sum").textContent = `${worked} of ${rows.length} worked`;
}
document.querySelector("#click").addEventListener("click", () => void tryAll());
await tryAll();
