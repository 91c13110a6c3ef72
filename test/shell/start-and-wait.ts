/** Started and killed by `lives.test.ts`: a host with one open window. */
import { startDesk } from "./desk.ts";

const [folder = ""] = process.argv.slice(2);
const desk = await startDesk({ folder });
await desk.open();
console.log("open");
