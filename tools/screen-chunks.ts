import { fileURLToPath } from "node:url";
import type { Rolldown } from "vite";

type ModuleInfos = { getModuleInfo(id: string): Pick<Rolldown.ModuleInfo, "importedIds"> | null };

/** The modules that something loads at once. Paths begin at `src/`. */
const page = "index.html";
const workspace = ["components/workspace/layout/workspace-shell.tsx", "routes/workspace/chat/chat-layout.tsx"];
const welcome = "components/onboarding/welcome/welcome.tsx";
const viewer = "preview.html";

/**
 * Names the chunk of a module that belongs to the first screen. In few chunks it is a tenth smaller than in a hundred.
 * What another page or screen needs as well has a chunk of its own, so that none of them loads or runs the rest. All
 * other modules are left to the bundler.
 */
export function screenChunks(): (id: string, modules: ModuleInfos) => string | null {
  let needs: Record<"page" | "workspace" | "welcome" | "viewer", Set<string>> | undefined;
  return (id, modules) => {
    needs ??= {
      page: neededBy(modules, page),
      workspace: neededBy(modules, ...workspace),
      welcome: neededBy(modules, welcome),
      viewer: neededBy(modules, viewer),
    };
    const forViewer = needs.viewer.has(id) ? "-and-viewer" : "";
    if (needs.page.has(id)) return `page${forViewer}`;
    if (!needs.workspace.has(id)) return null;
    return `workspace${needs.welcome.has(id) ? "-and-welcome" : ""}${forViewer}`;
  };
}

function neededBy(modules: ModuleInfos, ...roots: string[]): Set<string> {
  const found = new Set(roots.map((root) => fileURLToPath(new URL(`../src/${root}`, import.meta.url))));
  for (const id of found) for (const imported of modules.getModuleInfo(id)?.importedIds ?? []) found.add(imported);
  return found;
}
