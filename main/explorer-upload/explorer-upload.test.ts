import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { delimiter, join } from "node:path";
import { expect, onTestFinished, test as anywhere, vi } from "vitest";
import type { ExplorerPayload } from "#shared/explorer-upload.ts";
import { hostForTest } from "#test/support/host.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { describeConfirmation } from "./feature.ts";
import { EXPLORER_UPLOAD_ARGUMENT, registerWindowsExplorerUploadShellVerb } from "./shell-verb.ts";

// The recorded Windows has scripts of the shell for programs, which a real one doesn't start.
const test = anywhere.skipIf(process.platform === "win32");

/** A recorded Windows, in whose Explorer these paths are selected. */
async function windows(selected: (folder: string) => readonly string[] | Promise<readonly string[]>) {
  const folder = temporaryFolder();
  const program = (name: string, script: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  program("reg.exe", `printf '%s\\n' "$*" >> "${folder}/registry"`);
  writeFileSync(join(folder, "selection"), JSON.stringify(await selected(folder)));
  // The real one doesn't end before its input does, and can't do anything with the modules of a newer PowerShell.
  program("powershell.exe", `cat > /dev/null\ntest -z "$PSModulePath" && cat "${folder}/selection"`);
  vi.stubEnv("PSModulePath", String.raw`C:\Program Files\PowerShell\7\Modules`);
  vi.stubEnv("PATH", `${folder}${delimiter}${process.env["PATH"]}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const recorded = hostForTest({ platform: "win32" });
  const desktop = await recorded.desktopOf(recorded.host.main.open());
  // Else a slow computer gives the workspace its own window in the middle of the test.
  await desktop.window?.setOnboardingPresentation?.("onboarding");
  const uploads = desktop.explorerUploads!;
  const got: ExplorerPayload[] = [];
  uploads.onPayload!((payload) => void got.push(payload));
  const start = () => recorded.host.launches.arrived({ arguments: [EXPLORER_UPLOAD_ARGUMENT], folder });
  const questions = () => recorded.asked.filter(({ what }) => what === "message").map(({ value }) => value);
  return { ...recorded, uploads, got, start, questions, folder };
}

const files = (count: number) => async (folder: string) => {
  const paths = Array.from({ length: count }, (_, at) => join(folder, `photo ${at}.jpg`));
  await Promise.all(paths.map((path) => writeFile(path, "")));
  return paths;
};

test("a hundred of what is selected go to the device once the user agrees, also when the page comes late", async () => {
  const { uploads, got, start, questions, answers } = await windows(files(250));
  await start();
  expect(questions()).toEqual([]);
  await uploads.configure!({ deviceSn: "MVT1", locale: "en-GB" });
  answers.message.push(1, 0);
  await start();
  await start();
  expect(questions()[0]).toMatchObject({
    message: "Upload 100 selected item(s) to My Files?",
    detail: "photo 0.jpg\nphoto 1.jpg\nphoto 2.jpg +97",
    buttons: ["Upload", "Cancel"],
  });
  expect(got).toEqual([]);
  uploads.setReady!(true);
  await expect.poll(() => got.length).toBe(1);
  expect(got[0]).toMatchObject({ deviceSn: "MVT1", sources: { length: 100 } });
  uploads.setReady!(true);
  await uploads.configure!({ deviceSn: "MVT1", locale: "en" });
  expect(got).toHaveLength(1);
});

test("what the user has agreed to arrives after the window was closed, and is told when its device stays away", async () => {
  const { uploads, start, questions, answers, host, desktopOf } = await windows(files(1));
  await uploads.configure!({ deviceSn: "MVT1", locale: "en" });
  uploads.setReady!(true);
  host.main.current?.destroy();
  answers.message.push(0);
  await start();
  const next = await desktopOf(host.main.current!);
  await next.window?.setOnboardingPresentation?.("onboarding");
  const got: ExplorerPayload[] = [];
  const { configure, setReady, onPayload } = next.explorerUploads!;
  onPayload!((payload) => void got.push(payload));
  await configure!({ deviceSn: "MVT1", locale: "en" });
  setReady!(true);
  await expect.poll(() => got).toMatchObject([{ deviceSn: "MVT1", sources: [{}] }]);

  // The connection is renewed while the question stands.
  const message = vi.spyOn(host.shell.dialogs, "message");
  const agreeMeanwhile = async () => {
    message.mockImplementationOnce(async () => {
      setReady!(false);
      return 0;
    });
    await start();
  };
  const isBack = async () => {
    await configure!({ deviceSn: "MVT1", locale: "en" });
    setReady!(true);
  };
  await agreeMeanwhile();
  await isBack();
  expect(got).toHaveLength(2);

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  await agreeMeanwhile();
  vi.advanceTimersByTime(180_000);
  expect(questions().at(-1)).toMatchObject({ message: expect.stringMatching(/^Nothing was uploaded/) as unknown });
  await isBack();
  expect(got).toHaveLength(2);
});

test("five files are asked about once, although Explorer starts the application for each", async () => {
  const { uploads, got, start, questions, answers } = await windows(files(5));
  await uploads.configure!({ deviceSn: "MVT1", locale: "en" });
  uploads.setReady!(true);
  answers.message.push(0);
  await Promise.all(Array.from({ length: 5 }, start));
  await expect.poll(() => got).toMatchObject([{ sources: { length: 5 } }]);
  expect(questions()).toHaveLength(1);
});

test("links, shortcuts and what is gone don't count, and nothing arrives at another device", async () => {
  const { uploads, got, start, questions, answers, host, folder } = await windows(async (here) => {
    const [file = ""] = await files(1)(here);
    await mkdir(join(here, "Trip"));
    await symlink(file, join(here, "link"));
    const upper = join(here, "PHOTO 0.JPG");
    await writeFile(upper, "");
    return [join(here, "link"), "relative", join(here, "a.LNK"), join(here, "gone"), file, upper, join(here, "Trip")];
  });
  await uploads.configure!({ deviceSn: "MVT1", locale: "zh-CN" });
  uploads.setReady!(true);
  const { dialogs } = host.shell;
  const message = vi.spyOn(dialogs, "message").mockImplementationOnce(async () => {
    await uploads.configure!({ deviceSn: "MVT2", locale: "zh-CN" });
    return 0;
  });
  await start();
  expect(message).toHaveBeenCalledWith(
    describeConfirmation(
      [
        { path: join(folder, "photo 0.jpg"), isDirectory: false },
        { path: join(folder, "Trip"), isDirectory: true },
      ],
      "zh-CN",
    ),
  );
  expect(got).toEqual([]);
  answers.message.push(0);
  await start();
  await expect.poll(() => got).toMatchObject([{ deviceSn: "MVT2", sources: [{}, { isDirectory: true }] }]);
  expect(questions()).toHaveLength(1);
});

anywhere.each([
  ["en", "Upload to Morvane"],
  ["ZH-CN", "上传到 Morvane"],
])("in %s Explorer's menu says %s for files and both kinds of folders", async (locale, title) => {
  const ran: string[] = [];
  const folder = temporaryFolder();
  const verb = {
    locale,
    executablePath: "C:\\Program Files\\Tolv\\Tolv.exe",
    appPath: "C:\\main.js",
    iconPath: "C:\\Program Files\\Tolv\\Tolv.exe",
    systemRoot: "C:\\Windows",
    folder,
    run: async (file: string, args: readonly string[]) => {
      ran.push([file, ...args].join(" "));
      return { code: 0, stdout: "", stderr: "" };
    },
  };
  await registerWindowsExplorerUploadShellVerb({ ...verb, platform: "linux", packaged: true });
  expect(ran).toEqual([]);
  await registerWindowsExplorerUploadShellVerb({ ...verb, platform: "win32", packaged: true });
  const written = join(folder, "explorer-upload.reg");
  expect(ran).toEqual([`C:\\Windows\\System32\\reg.exe import ${written}`]);
  const [first, , ...lines] = readFileSync(written, "utf16le").split("\r\n");
  expect(first).toBe("\uFEFFWindows Registry Editor Version 5.00");
  const entryOf = (target: string) => {
    const shell = `HKEY_CURRENT_USER\\Software\\Classes\\${target}\\shell`;
    return [
      `[-${shell}\\MorvaneUpload]`,
      `[${shell}\\MorvaneTolvUpload]`,
      `"MUIVerb"="${title}"`,
      String.raw`"Icon"="\"C:\\Program Files\\Tolv\\Tolv.exe\",0"`,
      '"MultiSelectModel"="Player"',
      '"Position"="Bottom"',
      `[${shell}\\MorvaneTolvUpload\\command]`,
      String.raw`@="\"C:\\Program Files\\Tolv\\Tolv.exe\" --explorer-upload"`,
    ];
  };
  expect(lines).toEqual([...["*", "Directory", "Folder"].flatMap(entryOf), ""]);
});

test("the entry is there from the start on, and opens no black window for Node", async () => {
  const { folder, host } = await windows(() => []);
  const registry = join(folder, "registry");
  const entries = join(host.folder, "explorer-upload.reg");
  await expect.poll(() => existsSync(registry) && readFileSync(registry, "utf8")).toBe(`import ${entries}\n`);
  const script = join(host.folder, "explorer-upload.js");
  const command = JSON.stringify(`"wscript.exe" //B //Nologo //E:JScript "${script}"`);
  expect(readFileSync(entries, "utf16le").split(`@=${command}\r\n`)).toHaveLength(4);
  const [, icon = ""] = /"Icon"="\\"(.*?)\\",0"/.exec(readFileSync(entries, "utf16le")) ?? [];
  // So a file of icons begins.
  expect([...readFileSync(icon.replaceAll("\\\\", "\\")).subarray(0, 4)]).toEqual([0, 0, 1, 0]);
  expect(readFileSync(script, "latin1")).toContain(
    `${JSON.stringify(process.argv[1]).slice(1, -1)}\\" --explorer-upload`,
  );
});
