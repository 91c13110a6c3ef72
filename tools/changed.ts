import { spawnSync } from "node:child_process";
import { root } from "./build.ts";

/** What git says, or nothing where it fails. */
export function git(words: readonly string[], folder = root): string | undefined {
  // Names in other scripts would come as numbers.
  const all = ["-c", "core.quotePath=false", ...words];
  const { status, stdout } = spawnSync("git", all, { cwd: folder, encoding: "utf8", maxBuffer: Infinity });
  return status === 0 ? stdout.trimEnd() : undefined;
}

/**
 * The commit since which something counts as changed: where the branch has left `main`, or on `main` itself what the
 * remote has. If nothing differs from there, it's the one before the last, and for a merge the one that it was brought to.
 */
export function changedSince(folder = root): string | undefined {
  const commit = (name: string) => git(["rev-parse", "--quiet", "--verify", `${name}^{commit}`], folder);
  const isMain = git(["branch", "--show-current"], folder) === "main";
  // The remote's can be far behind the one here.
  const main = isMain ? commit("main@{upstream}") : (commit("refs/heads/main") ?? commit("refs/remotes/origin/main"));
  const left = main && git(["merge-base", "HEAD", main], folder);
  const differs = left && git(["diff", "--quiet", left, "HEAD"], folder) === undefined;
  // The first commit has none before it: then all is new.
  return differs ? left : (commit("HEAD^1") ?? git(["hash-object", "-t", "tree", "--stdin"], folder));
}

/** The files that differ from a commit, with those that git doesn't know yet. What has gone is named, too. */
export function changedFiles(since: string, folder = root): string[] {
  const changed = git(["diff", "--name-only", "--no-renames", since], folder) ?? "";
  const unknown = git(["ls-files", "--others", "--exclude-standard"], folder) ?? "";
  return [...new Set(`${changed}\n${unknown}`.split("\n").filter(Boolean))];
}
