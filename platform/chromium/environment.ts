import { execFileSync } from "node:child_process";

/** The home network, where devices are. */
const NEARBY = "10.0.0.0/8,172.16.0.0/12,192.168.0.0/16,169.254.0.0/16,fc00::/7,fe80::/10,.local";

/** Small systems and remote terminals name a language that isn't installed. Then its encoding isn't there, either. */
function hasAllLetters(env: NodeJS.ProcessEnv): boolean {
  const named = env["LC_ALL"] || env["LC_CTYPE"] || env["LANG"] || "";
  if (!/utf-?8/i.test(named)) return false;
  // Every system has this one, and the start needn't wait for an answer.
  if (named.startsWith("C.")) return true;
  try {
    return execFileSync("locale", ["charmap"], { env, stdio: ["ignore", "pipe", "ignore"] }).includes("UTF-8");
  } catch {
    return true;
  }
}

/** What the browser is told by the environment, where that would keep it from files or devices. */
export function browserEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (process.platform !== "linux") return env;
  const hasProxy = ["http_proxy", "https_proxy", "all_proxy"].some((name) => env[name] || env[name.toUpperCase()]);
  const direct = env["no_proxy"] || env["NO_PROXY"];
  return {
    ...env,
    // Without an encoding for all letters it loses the paths of files whose names have more than plain ones.
    ...(!hasAllLetters(env) && { LC_ALL: "C.UTF-8" }),
    // A proxy for the internet seldom leads to devices at home, and would see what is said to them.
    ...(hasProxy && { no_proxy: direct ? `${direct},${NEARBY}` : NEARBY }),
  };
}
