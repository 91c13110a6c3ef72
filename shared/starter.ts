import { dictionary, filledText, record, text } from "./readers.ts";

/** With which the script that starts the application says where it is, and what it was told itself. */
export const STARTER_SETTING = "MORVANE_STARTER";
export const starter = record({ script: filledText(4096), settings: dictionary(text(8192), 200) });

/** What another start of the same script needs. Secrets aren't kept. */
export const starterOf = (script: string, environment: Readonly<Record<string, string | undefined>>): string =>
  JSON.stringify({
    script,
    settings: Object.fromEntries(
      Object.entries(environment).filter(
        ([name, value]) =>
          name.startsWith("MORVANE_") && value !== undefined && !/KEY|SECRET|TOKEN|PASSWORD/.test(name),
      ),
    ),
  });
