import {
  count,
  filledText,
  finite,
  flag,
  list,
  oneOf,
  optional,
  or,
  record,
  type Reader,
  text,
} from "#shared/readers.ts";

export type WorkspaceDocument = {
  id: string;
  path: string;
  filename: string;
  size: number;
  fileType: number;
  /** When the device last saw it change. */
  contentVersion?: number;
  /** How far the user has read, in pixels, or seen, in seconds. */
  readingPosition?: number;
};
export type DocumentDetails = Partial<Omit<WorkspaceDocument, "id">>;

export type WorkspaceView = { type: "document"; id: string } | { type: Tool };

/** What stands there once, and can be put away. */
export type Tool = "artifacts" | "browser" | "connectors";
const TOOLS = { artifacts: "artifactsVisible", browser: "browserVisible", connectors: "connectorsVisible" } as const;

/** The agent's browser tab that is watched. */
export type BrowserTarget = { agent_id: string; browser_session_id: string; tab_id: string };

/** What stands beside one chat. */
export type RightWorkspaceState = {
  documents: readonly WorkspaceDocument[];
  activeView: WorkspaceView | null;
  artifactsVisible: boolean;
  browserVisible: boolean;
  connectorsVisible: boolean;
  browserTarget?: BrowserTarget;
  /** Put aside; its tabs come back with it. */
  hidden: boolean;
};

export const EMPTY_WORKSPACE: RightWorkspaceState = {
  documents: [],
  activeView: null,
  artifactsVisible: false,
  browserVisible: false,
  connectorsVisible: false,
  hidden: false,
};

const MAX_DOCUMENTS = 30;

/** Ids stand in lists of element ids, so they hold no blanks. Half a character, which a reply may name, has no code. */
export const documentId = (path: string): string => encodeURIComponent(path.toWellFormed());

export const isShown = (state: RightWorkspaceState): boolean => !state.hidden && state.activeView !== null;

const show = (state: RightWorkspaceState, activeView: WorkspaceView | null): RightWorkspaceState => ({
  ...state,
  activeView,
  hidden: false,
});

/** An open document comes to the front as it is. The oldest gives way when there are too many. */
export function openDocument(state: RightWorkspaceState, path: string, details: DocumentDetails): RightWorkspaceState {
  const known = state.documents.find((document) => document.path === path || document.id === documentId(path));
  if (known) return show(state, { type: "document", id: known.id });
  const opened = { path, filename: path.slice(path.lastIndexOf("/") + 1), size: 0, fileType: 10, ...details };
  const id = documentId(path);
  const documents = [...state.documents, { ...opened, id }].slice(-MAX_DOCUMENTS);
  return show({ ...state, documents }, { type: "document", id });
}

const changeDocument = (
  state: RightWorkspaceState,
  isIt: (document: WorkspaceDocument) => boolean,
  details: DocumentDetails,
): RightWorkspaceState => ({
  ...state,
  documents: state.documents.map((document) => (isIt(document) ? { ...document, ...details } : document)),
});

/** The path is the one under which the document was opened; the details may know a better one. */
export const updateDocument = (state: RightWorkspaceState, path: string, details: DocumentDetails) =>
  changeDocument(state, (document) => document.id === documentId(path) || document.path === path, details);

export const saveReadingPosition = (state: RightWorkspaceState, id: string, readingPosition: number) =>
  changeDocument(state, (document) => document.id === id, { readingPosition });

const isDocument = (view: WorkspaceView | null, id: string) => view?.type === "document" && view.id === id;

/** What comes to the front, and gets the focus, when a tab closes: its neighbour, then the browser, then the results. */
function viewAfterClosing(state: RightWorkspaceState, id: string): WorkspaceView | null {
  const { documents } = state;
  const at = documents.findIndex((document) => document.id === id);
  const neighbour = documents[at + 1] ?? documents[at - 1];
  if (neighbour) return { type: "document", id: neighbour.id };
  return otherTool(state);
}

function otherTool(state: RightWorkspaceState): WorkspaceView | null {
  const tool = (["browser", "artifacts", "connectors"] as const).find((one) => state[TOOLS[one]]);
  return tool ? { type: tool } : null;
}

export function closeDocument(state: RightWorkspaceState, id: string): RightWorkspaceState {
  const activeView = isDocument(state.activeView, id) ? viewAfterClosing(state, id) : state.activeView;
  return { ...state, activeView, documents: state.documents.filter((document) => document.id !== id) };
}

export const activate = (state: RightWorkspaceState, view: WorkspaceView): RightWorkspaceState =>
  show(
    {
      ...state,
      ...(view.type !== "document" && { [TOOLS[view.type]]: true }),
    },
    view,
  );

const lastDocument = ({ documents }: RightWorkspaceState): WorkspaceView | null => {
  const last = documents.at(-1);
  return last ? { type: "document", id: last.id } : null;
};

const isSameTab = (one?: BrowserTarget, other?: BrowserTarget): boolean =>
  one?.browser_session_id === other?.browser_session_id && one?.tab_id === other?.tab_id;

/** A tab that the agent hands over comes to the front, once. It can come put aside. */
export const showBrowser = (
  state: RightWorkspaceState,
  browserTarget: BrowserTarget,
  hidden = false,
): RightWorkspaceState =>
  isSameTab(state.browserTarget, browserTarget)
    ? state
    : { ...activate({ ...state, browserTarget }, { type: "browser" }), hidden };

/** Puts a tool away. A browser tab that was closed by hand doesn't come back by itself. */
export function closeTool(state: RightWorkspaceState, type: Tool): RightWorkspaceState {
  const left = { ...state, [TOOLS[type]]: false };
  return state.activeView?.type === type ? { ...left, activeView: lastDocument(left) ?? otherTool(left) } : left;
}

/** The agent goes on by itself: its tab isn't the user's to look at any more. A page that it has open here stays. */
export function clearBrowserTarget(state: RightWorkspaceState, hasPage = false): RightWorkspaceState {
  // What the user has opened there themselves stays, too.
  if (!state.browserTarget) return state;
  const { browserTarget: _gone, ...left } = hasPage ? state : closeTool(state, "browser");
  return left;
}

const storedDocument: Reader<WorkspaceDocument> = record({
  id: filledText(24_576),
  path: filledText(8192),
  filename: text(1024),
  size: or(finite, 0),
  fileType: or(count, 10),
  contentVersion: optional(finite),
  readingPosition: optional(finite),
});
const storedView: Reader<WorkspaceView> = (value) => {
  const read = record({ type: oneOf("document", "artifacts", "browser", "connectors"), id: or(text(24_576), "") })(
    value,
  );
  return read?.type === "document" ? { type: "document", id: read.id } : read && { type: read.type };
};

/** A stored workspace whose front view has gone shows another one. */
export const storedWorkspace: Reader<RightWorkspaceState> = (value) => {
  const read = record({
    documents: or(list(storedDocument, MAX_DOCUMENTS), []),
    activeView: or(storedView, null),
    artifactsVisible: or(flag, false),
    browserVisible: or(flag, false),
    connectorsVisible: or(flag, false),
    browserTarget: optional(
      record({ agent_id: filledText(512), browser_session_id: filledText(512), tab_id: filledText(512) }),
    ),
    hidden: or(flag, false),
  })(value);
  const view = read?.activeView;
  if (!read || view?.type !== "document" || read.documents.some(({ id }) => id === view.id)) return read;
  return { ...read, activeView: lastDocument(read) };
};
