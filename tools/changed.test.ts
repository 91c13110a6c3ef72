import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test as anyTest } from "vitest";
import { hasProgram } from "#platform/find-program.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { changedFiles, changedSince, git } from "./changed.ts";

const test = anyTest.skipIf(!hasProgram("git"));
const AUTHOR = ["-c", "user.name=A", "-c", "user.email=a@example.com"];

/** A repository whose remote has the file "old", with a `main` that is ahead of it by "mine". */
function clone() {
  const [remote, folder] = [temporaryFolder(), temporaryFolder()];
  const run = (...words: string[]) => git([...AUTHOR, ...words], folder) ?? expect.fail(words.join(" "));
  const commit = (name: string) => {
    writeFileSync(join(folder, name), "");
    run("add", name);
    run("commit", "-m", name);
  };
  git(["init", "--bare", "-b", "main"], remote);
  run("init", "-b", "main");
  commit("first");
  commit("old");
  run("remote", "add", "origin", remote);
  run("push", "-u", "origin", "main");
  commit("mine");
  return { folder, run, commit };
}
type Clone = ReturnType<typeof clone>;

test.each<[string, (clone: Clone) => void, string[]]>([
  ["on main, what the remote hasn't got", ({ commit }) => commit("more"), ["mine", "more"]],
  ["on main without a remote, the last commit", ({ run }) => run("remote", "remove", "origin"), ["mine"]],
  ["on main, right after all was sent, the last commit", ({ run }) => run("push"), ["mine"]],
  [
    "on main, right after a merge, all that it has brought",
    ({ run, commit }) => {
      run("checkout", "-b", "branch");
      commit("one");
      commit("two");
      run("checkout", "main");
      run("merge", "--no-ff", "branch");
      run("push");
    },
    ["one", "two"],
  ],
  [
    "on a branch, what it has beside main, which has gone on",
    ({ run, commit }) => {
      run("checkout", "-b", "branch");
      commit("one");
      run("checkout", "main");
      commit("of others");
      run("checkout", "branch");
    },
    ["one"],
  ],
  ["on a branch that was merged, its last commit", ({ run }) => run("checkout", "-b", "branch"), ["mine"]],
  [
    "where there is no main, what the remote's hasn't got",
    ({ run }) => {
      run("checkout", "-b", "branch");
      run("branch", "-D", "main");
    },
    ["mine"],
  ],
])("what counts as changed: %s", (_, prepare, expected) => {
  const its = clone();
  prepare(its);
  const { folder } = its;
  writeFileSync(join(folder, "not committed"), "");
  const since = changedSince(folder) ?? expect.fail();
  expect(changedFiles(since, folder).toSorted()).toEqual([...expected, "not committed"].toSorted());
});

test("the first commit is new as a whole", () => {
  const folder = temporaryFolder();
  for (const words of [["init"], [...AUTHOR, "commit", "--allow-empty", "-m", "first"]]) git(words, folder);
  writeFileSync(join(folder, "a"), "");
  expect(changedFiles(changedSince(folder) ?? expect.fail(), folder)).toEqual(["a"]);
});
