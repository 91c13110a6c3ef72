import { build } from "#tools/build.ts";

/*
 * Long runs of the real application beside a simulated home. `npm run soak` plays an hour of use in some minutes,
 * `npm run soak -- month` four weeks of a family, `npm run soak -- office` a week of a hundred figures.
 */
const runs = {
  hour: () => build().then(() => import("./soak.ts")),
  month: () => build().then(() => import("./month/month.ts")),
  office: () => import("./office-week.ts"),
};

const [wanted = "hour"] = process.argv.slice(2).filter((word) => /^[a-z]/.test(word));
if (!(wanted in runs)) {
  process.stderr.write(`There is no run "${wanted}"; there are ${Object.keys(runs).join(", ")}.\n`);
  process.exit(2);
}
await runs[wanted as keyof typeof runs]();
