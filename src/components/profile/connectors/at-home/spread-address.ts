import { decodedPart } from "#shared/decoded-part.ts";

/** What addresses of these kinds leave out. */
const USUAL_PORTS: Readonly<Record<string, string>> = { http: "80", https: "443", rtsp: "554" };

const isBareIpv6 = (text: string) => /^[\da-f:]+(?:%\w+)?$/i.test(text) && text.split(":").length > 2;

const decoded = (part: string) => decodedPart(part) ?? part;

/**
 * Addresses are copied whole, from a browser or a manual: "http://octopi.local:5000/", "rtsp://ann:secret@192.168.1.20/live",
 * "\\nas\photos". Their parts go into the fields that a form has for them.
 */
export function spreadAddress<Values extends { host: string; port: string }>(values: Values): Values {
  // Input methods write wide signs. Names of folders keep theirs.
  const typed = values.host
    .trim()
    .replaceAll("\\", "/")
    .replace(/^(?:[^/]*\/\/)?[^/]*/, (place) => place.normalize("NFKC"));
  const port = values.port.normalize("NFKC").trim();
  const [, scheme = "", rest = typed] = /^(?:([a-z][\w+.-]*):)?\/\/(.+)$/i.exec(typed) ?? [];
  if (isBareIpv6(rest) || !/[:/@]/.test(typed)) return { ...values, host: rest, port };
  // Read as no address of the web, it keeps its port.
  const url = URL.parse(`thing://${rest}`);
  if (!url?.hostname) return { ...values, port };
  const [path = ""] = /(?<=[^/])\/.+$/.exec(rest) ?? [];
  const password = decoded(url.password);
  const parts = {
    host: decoded(url.hostname).replace(/^\[|\]$/g, ""),
    port: url.port || (USUAL_PORTS[scheme.toLowerCase()] ?? port),
    username: decoded(url.username),
    password,
    secret: password,
    path,
    // Only an address writes a blank as "%20".
    root: scheme ? decoded(path) : path,
  };
  const told = Object.entries(parts).filter(([name, value]) => value !== "" && name in values);
  return { ...values, ...Object.fromEntries(told) };
}
