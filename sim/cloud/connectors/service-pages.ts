import { randomBytes } from "node:crypto";
import { noBody, routesOf } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import { anything } from "#shared/readers.ts";
import type { Cloud } from "../cloud.ts";
import { pages } from "../families.ts";

/** What the services gave to whoever signed in on their pages. */
const given = new BoundedMap<string, string>(1000);

/** The name of the account that a captured credential belongs to. */
export const isGoodCredential = (service: string, credential: string): string | undefined =>
  given.get(service === "weread" ? (/wr_skey=([^;]+)/.exec(credential)?.[1] ?? "") : credential);

const STYLE = `<meta charset="utf-8"><meta name="viewport" content="width=device-width"><link rel="icon" href="data:,"><style>:root{color-scheme:light dark;font:15px/1.5 system-ui,sans-serif}
body{margin:0;min-height:100vh;display:grid;place-items:center}main{display:grid;gap:12px;width:min(320px,90vw)}
input,button{font:inherit;padding:9px 14px;border-radius:8px;border:1px solid #8886}h1{margin:0;font-size:20px}</style>`;
const html = (body: string): Reply => ({
  status: 200,
  headers: { "content-type": "text/html; charset=utf-8" },
  bytes: `<!doctype html>${STYLE}${body}`,
});

const nasPage = html(`<title>Home storage</title><main><h1>Home storage</h1>
<form style="display:contents"><input name="user" value="robin" aria-label="Name"><input name="password" type="password" aria-label="Password" required>
<button>Sign in</button></form><p role="status"></p></main><script>
document.forms[0].onsubmit = async (event) => {
  event.preventDefault();
  const body = JSON.stringify(Object.fromEntries(new FormData(event.target)));
  const signedIn = await fetch("api/login", { method: "POST", body });
  if (!signedIn.ok) return void (document.querySelector("p").textContent = "Wrong password");
  const { token } = await signedIn.json();
  await fetch("api/me", { headers: { authorization: "Bearer " + token } });
  document.querySelector("main").innerHTML = "<h1>Signed in</h1>";
};</script>`);

const weReadPage =
  html(`<title>微信读书</title><main><h1>微信读书</h1><p>此页面代替微信读书。</p><button>扫码登录</button></main><script>
document.querySelector("button").onclick = async () => {
  await fetch("/login", { method: "POST" });
  location.hash = "in";
  document.querySelector("main").innerHTML = "<h1>已登录</h1>";
};</script>`);

const route = routesOf<Cloud>();

/** The own pages of services without any other way to sign in. */
export const servicePages = pages([
  route("GET", "/sim/nas/", noBody, () => nasPage),
  route("POST", "/sim/nas/api/login", anything, ({ bytes }) => {
    const { user, password } = JSON.parse(bytes.toString()) as { user: string; password: string };
    if (password === "wrong") return { status: 401, json: {} };
    const token = randomBytes(24).toString("base64url");
    given.set(`Bearer ${token}`, user);
    return { status: 200, json: { token } };
  }),
  route("GET", "/sim/nas/api/me", noBody, ({ headers }) =>
    given.has(headers.authorization ?? "") ? { status: 200, json: { ok: true } } : { status: 401, json: {} },
  ),
  // The application asks here in place of the real site.
  route("GET", "/sim/weread/:host/", noBody, () => weReadPage),
  route("POST", "/sim/weread/:host/login", noBody, () => {
    const key = randomBytes(12).toString("hex");
    given.set(key, "小林");
    const cookie = (name: string, value: string) => `${name}=${value}; Domain=weread.qq.com; Path=/; Secure`;
    return {
      status: 200,
      headers: { "set-cookie": [`${cookie("wr_vid", "4201")}; HttpOnly`, cookie("wr_skey", key)] },
      json: {},
    };
  }),
  route("GET", "/sim/weread/:host/favicon.ico", noBody, () => ({ status: 204 })),
]);
