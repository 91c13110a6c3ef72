import { useState } from "react";
import { FilePreviewContent } from "#src/components/preview/file-preview-content.tsx";
import { Badge } from "#src/components/ui/badge.tsx";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import {
  DocumentPreviewTabs,
  panelId,
  tabId,
  TabStrip,
} from "#src/components/workspace/right-workspace/document-tabs.tsx";
import {
  activate,
  closeDocument,
  EMPTY_WORKSPACE,
  openDocument,
} from "#src/components/workspace/right-workspace/workspace-state.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { GalleryPage } from "./gallery-page.tsx";

const texts: Record<string, string> = {
  "/Energy/Heating report.md":
    "# Heating in November\n\nThe price rose by **3 %**, the use by 97 %.\n\n| Year | kWh |\n| --- | ---: |\n| 2025 | 402 |\n| 2026 | 801 |\n\n- The night setting went back to 22 °C.\n- The hot water is heated twice.\n",
  "/Energy/Usage.csv":
    "Day,Heat pump,Kitchen,Other\n1 November,21.4,3.1,2.0\n2 November,22.0,2.8,2.2\n3 November,20.7,3.3,1.9\n",
  "/Energy/usage.py":
    'import csv\n\ndef total(path):\n    """All kilowatt hours of a month."""\n    with open(path) as file:\n        return sum(float(row["Heat pump"]) for row in csv.DictReader(file))\n',
  "/Energy/A very long name that no tab and no row has room for, whatever the window is like.txt": "Read me.\n",
};
const encoded = new Map(Object.entries(texts).map(([path, text]) => [path, new TextEncoder().encode(text)]));
const files = [...encoded].map(([path, { length: size }]) => ({ path, filename: path.slice("/Energy/".length), size }));

/** Answers what the previews read of these files, and nothing else. */
const client = {
  deviceSn: "gallery",
  getAuthToken: () => undefined,
  getFileContent: async (path: string) => texts[path] ?? "",
  getFileBytes: async (path: string) => {
    const bytes = encoded.get(path) ?? new Uint8Array();
    return { bytes, total: bytes.length };
  },
} as unknown as LocalServerClient;

/** Files as they stand beside a chat: results, tabs and previews. */
export function DocumentGallery() {
  const [workspace, setWorkspace] = useState(() =>
    files.slice(0, 2).reduce((state, { path, ...file }) => openDocument(state, path, file), EMPTY_WORKSPACE),
  );
  const { documents, activeView } = workspace;
  const shown = documents.find(({ id }) => activeView?.type === "document" && activeView.id === id);
  return (
    <GalleryPage title="Documents" className="max-w-260">
      <div className="flex flex-wrap items-start gap-6">
        <section className="w-64" aria-labelledby="gallery-results" data-specimen="Results">
          <h2 id="gallery-results" className="flex items-center gap-2 pb-2 font-medium">
            Results
            <Badge variant="secondary">{files.length}</Badge>
          </h2>
          <ul className="grid grid-cols-[minmax(0,1fr)] gap-1">
            {files.map(({ path, ...file }) => (
              <li key={path}>
                <button
                  type="button"
                  className="flex w-full cursor-pointer items-center gap-2.5 rounded-control px-2 py-1.5 text-left hover:bg-fill"
                  onClick={() => setWorkspace((state) => openDocument(state, path, file))}
                >
                  <FileTypeIcon name={file.filename} />
                  <span className="min-w-0 flex-1 truncate text-small">{file.filename}</span>
                  <span className="text-caption text-tertiary">{formatBytes(file.size)}</span>
                </button>
              </li>
            ))}
          </ul>
        </section>
        <div
          data-specimen="Previews"
          className="flex h-120 min-w-80 flex-1 flex-col overflow-hidden rounded-card border border-line"
        >
          <TabStrip
            label="Documents"
            views={documents.map(({ id }) => id)}
            className="relative flex shrink-0 gap-1 overflow-x-auto p-2"
          >
            <DocumentPreviewTabs
              documents={documents}
              activeView={activeView}
              onActivateDocument={(id) => setWorkspace((state) => activate(state, { type: "document", id }))}
              onCloseDocument={(id) => setWorkspace((state) => closeDocument(state, id))}
            />
          </TabStrip>
          {shown ? (
            <div
              role="tabpanel"
              id={panelId(shown.id)}
              aria-labelledby={tabId(shown.id)}
              className="min-h-0 flex-1 border-t border-line"
            >
              <FilePreviewContent key={shown.id} {...shown} client={client} />
            </div>
          ) : (
            <p className="p-6 text-secondary">Open one of the results.</p>
          )}
        </div>
      </div>
    </GalleryPage>
  );
}
