import { filledText, list, readJson } from "#shared/readers.ts";
import { NothingSaidError, transcribeChatAudio } from "#src/services/speech/transcribe.ts";
import { pause } from "#src/utils/pause.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { appendToDraft, captureDraftScope, useDraftStore } from "../drafts/index.ts";
import { scopeKey } from "../drafts/scope.ts";
import { currentChatPrincipalNamespace } from "../principal.ts";
import { AGAIN_MS, deleteSurely, inDatabase, keepSurely } from "./database.ts";
import { whenClosed, WINDOW } from "./open-windows.ts";

/**
 * What is dictated is also kept on this computer until its words are written. When its page ends before, the next one
 * writes them.
 */
type KeptSlice = {
  id: string;
  recording: string;
  /** Its place in the recording. */
  at: number;
  /** The account and device whose draft the words are for. */
  speaker: string;
  composer: string;
  window: string;
  slice: Blob;
};

const slicesOf = (recording: string) => IDBKeyRange.bound(`${recording} `, `${recording} ~`);

/** Recordings whose words are written. The database can be full, or the page gone, before it has let go of them. */
const MOST_WRITTEN = 50;
const readWritten = () =>
  readJson(storage.getString(STORAGE_KEYS.dictated) ?? "", list(filledText(), MOST_WRITTEN)) ?? [];
function noteWritten(recording: string, isWritten: boolean): void {
  const others = readWritten().filter((one) => one !== recording);
  const all = isWritten ? [...others, recording].slice(-MOST_WRITTEN) : others;
  storage.keep(STORAGE_KEYS.dictated, all.length > 0 ? all : undefined);
}

/**
 * Nobody needs the recording any more: its words were put into their composer in this very moment, or there are none. That
 * is noted beside them, so that nothing comes between. As long as they are only in this window, the next one would have to
 * write them anew.
 */
async function forget(recording: string): Promise<void> {
  while (useDraftStore.getState().persistenceFailed) await pause(AGAIN_MS);
  noteWritten(recording, true);
  await deleteSurely(slicesOf(recording));
  noteWritten(recording, false);
}

export type KeptRecording = { add: (slice: Blob) => void; forget: () => void };

/** For words that go into that composer. */
export function keepRecording(composer: string): KeptRecording {
  const recording = crypto.randomUUID();
  const scope = captureDraftScope();
  const speaker = scopeKey(scope);
  let at = 0;
  let isWritten = false;
  return {
    add: (slice) => {
      if (speaker === undefined) return;
      const kept: KeptSlice = { id: `${recording} ${at}`, recording, at, speaker, composer, window: WINDOW, slice };
      at++;
      // The last slice comes after the microphone was stopped. Who has signed out by then leaves nothing here.
      void keepSurely(kept, () => !isWritten && currentChatPrincipalNamespace() === scope.namespace);
    },
    forget: () => {
      isWritten = true;
      if (speaker !== undefined) void forget(recording);
    },
  };
}

/** Writes what pages have left behind that aren't there any more. */
export async function writeLeftRecordings(speaker: string): Promise<void> {
  const all = ((await inDatabase((entries) => entries.getAll())) ?? []) as KeptSlice[];
  const left = all.filter((one) => one.speaker === speaker && one.window !== WINDOW);
  for (const [recording, window] of new Map(left.map((one) => [one.recording, one.window]))) {
    whenClosed(window, () => write(recording, speaker)).catch((error: unknown) =>
      console.warn("[voice-input] a recording that was left behind can't be written yet:", error),
    );
  }
}

async function write(recording: string, speaker: string): Promise<void> {
  if (readWritten().includes(recording)) return forget(recording);
  const slices = ((await inDatabase((entries) => entries.getAll(slicesOf(recording)))) ?? []) as KeptSlice[];
  const [first] = slices;
  // Another window was faster.
  if (!first) return;
  const inOrder = slices.toSorted((one, other) => one.at - other.at).map(({ slice }) => slice);
  const scope = captureDraftScope();
  if (scopeKey(scope) !== speaker) return;
  try {
    const { text } = await transcribeChatAudio({ blob: new Blob(inOrder, { type: first.slice.type }) });
    if (!appendToDraft(first.composer, text, scope)) return;
  } catch (error) {
    if (!(error instanceof NothingSaidError)) throw error;
  }
  await forget(recording);
}
