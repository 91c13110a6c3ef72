/** Started and killed by `lives.test.ts`: a host with one open window and an unseen page. */
import { startDesk } from "./desk.ts";

const [folder = ""] = process.argv.slice(2);
const desk = await startDesk({ folder });
await desk.open();
await (await desk.shell.sessions.unseen?.("agent"))?.open("about:blank");
console.log("open");
