/** Started several times at once by `instance.test.ts`. The winner tells what it hears until its input ends. */
import { acquireInstance } from "#platform/instance.ts";

const [folder = "", name = ""] = process.argv.slice(2);
const instance = await acquireInstance(folder, { arguments: [name], folder: process.cwd(), data: { name } });
if (instance) {
  console.log("won");
  instance.onLaunch((launch) => console.log(JSON.stringify(launch)));
  process.stdin.resume().on("end", () => process.exit());
} else {
  console.log("handed over");
}
