import { create } from "zustand";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import {
  isMeetingActionUnsupported,
  type MeetingCapabilities,
  NO_MEETING_CAPABILITIES,
} from "#src/services/local-server/domains/meetings.ts";
import { LocalServerError } from "#src/services/local-server/errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { lookForNews } from "#src/services/page/look-for-news.ts";
import { getCurrentLocalServerClient, makeConnectionGuard, useConnectionStore } from "#src/stores/connection/index.ts";
import { Changes } from "#src/utils/changes.ts";
import { searchFor } from "#src/utils/search-words.ts";
import { newestQuestion } from "#src/utils/session/index.ts";
import { readMeetingListCache, writeMeetingListCache } from "./cache.ts";
import { appendMeetingPage, mergeMeetingList, mergeMeetingSnapshot, isUnfinished } from "./merge.ts";

const PAGE = 50;
const SCANNED = 100;
const MOST_SCANNED_PAGES = 50;

const isNotFound = (error: unknown): boolean => error instanceof LocalServerError && error.httpStatus === 404;
/** While the device works on a meeting, the list follows it. */
const FOLLOW_MS = 4000;

type MeetingListState = {
  deviceSn: string | undefined;
  meetings: readonly Meeting[];
  /** Something is on show, from this computer or from the device. */
  isLoaded: boolean;
  isLoading: boolean;
  isLoadingMore: boolean;
  hasFailed: boolean;
  hasMore: boolean;
  query: string;
  /** The one whose page is shown. It needn't be among the others. */
  opened: Meeting | undefined;
  /** What the device can do with meetings; undefined while that isn't known. */
  offers: MeetingCapabilities | undefined;
  /** With all that was said in it; lists do without. */
  isOpenedWhole: boolean;
};

const nothing: MeetingListState = {
  deviceSn: undefined,
  meetings: [],
  isLoaded: false,
  isLoading: false,
  isLoadingMore: false,
  hasFailed: false,
  hasMore: false,
  query: "",
  opened: undefined,
  offers: undefined,
  isOpenedWhole: false,
};

export const useMeetingList = create<MeetingListState>(() => nothing);
const { getState: get, setState: set } = useMeetingList;

/** Of the device's list; rows that were deleted since then don't count. */
let offset = 0;
const lists = newestQuestion();
/** The user has come to the end while the first page was read, and won't scroll again for the rest. */
let isMoreWanted = false;
const reveals = newestQuestion();
const changes = new Changes();
let followers = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

const remember = () => {
  const { deviceSn, meetings, query } = get();
  if (deviceSn !== undefined && !query) writeMeetingListCache(deviceSn, meetings);
};

const read = (client: LocalServerClient, from: number) =>
  client.listMeetings(PAGE, from, get().query, true, "chronological");

/** Older devices answer everything, whatever is searched. */
async function withTitle(client: LocalServerClient, query: string): Promise<Meeting[]> {
  const fits = searchFor(query);
  const found: Meeting[] = [];
  let last = "";
  for (let page = 0; page < MOST_SCANNED_PAGES && query === get().query; page++) {
    const rows = await client.listMeetings(SCANNED, page * SCANNED, "", true);
    const ids = rows.map(({ id }) => id).join();
    // Some know no offset, either.
    if (ids === last) break;
    last = ids;
    found.push(...rows.filter(({ title }) => fits(title)));
    if (rows.length < SCANNED) break;
  }
  return found;
}

let asksOffers: { client: LocalServerClient; answer: Promise<MeetingCapabilities | undefined> } | undefined;

/** Asked once for each connection. */
function learnOffers(client: LocalServerClient): Promise<MeetingCapabilities | undefined> {
  if (asksOffers?.client === client) return asksOffers.answer;
  const asking = { client, answer: readOffers(client) };
  asksOffers = asking;
  void asking.answer.then((offers) => {
    if (asksOffers !== asking) return undefined;
    if (!offers) asksOffers = undefined;
    set({ offers });
    return undefined;
  });
  return asking.answer;
}

async function readOffers(client: LocalServerClient): Promise<MeetingCapabilities | undefined> {
  const offers = await client
    .getMeetingCapabilities()
    .catch((error: unknown) => (isMeetingActionUnsupported(error) ? NO_MEETING_CAPABILITIES : undefined));
  // Older devices have named speakers by themselves. To be asked turns that into suggestions.
  if (offers?.voice_identity)
    client
      .getVoiceConfig()
      .catch((error: unknown) => console.info("[meeting] how voices are named isn't known:", error));
  return offers;
}

/** Rows below the first page that the device still works on. */
async function followOlder(client: LocalServerClient, page: readonly Meeting[], isOver: () => boolean): Promise<void> {
  const listed = new Set(page.map(({ id }) => id));
  const older = get().meetings.filter((meeting) => isUnfinished(meeting) && !listed.has(meeting.id));
  for (const { id } of older) {
    const now = await client.getMeeting(id).catch((error: unknown) => (isNotFound(error) ? "gone" : undefined));
    if (isOver()) return;
    if (now === "gone") meetingList.remove(id);
    else if (now && get().meetings.some((one) => one.id === id)) meetingList.put(now);
  }
}

function follow(): void {
  clearTimeout(timer);
  // Whoever comes back to the page has it looked up at once.
  if (!followers || document.hidden || !get().meetings.some(isUnfinished)) return;
  // A page that is on its way comes first, however slow the line is.
  timer = setTimeout(() => (get().isLoadingMore ? follow() : void meetingList.refresh()), FOLLOW_MS);
}

export const meetingList = {
  /** Shows what is known of the device, then asks it. */
  async open(deviceSn: string | undefined): Promise<void> {
    if (deviceSn !== get().deviceSn) {
      const rows = deviceSn === undefined ? undefined : readMeetingListCache(deviceSn);
      lists.drop();
      isMoreWanted = false;
      offset = rows?.length ?? 0;
      // That there were none the last time doesn't say that there are none now.
      const isLoaded = rows !== undefined && rows.length > 0;
      set({ ...nothing, offers: get().offers, deviceSn, meetings: rows ?? [], isLoaded });
    }
    await meetingList.refresh();
  },

  /**
   * The first page anew. What stands below it stays, so nobody who has scrolled loses their place. What nobody has asked for
   * shows only what is new.
   */
  async refresh({ isAsked = true } = {}): Promise<void> {
    const client = getCurrentLocalServerClient();
    if (!client) return;
    await lists.ask(async (isNewest) => {
      const isOver = makeConnectionGuard(client.deviceSn);
      isMoreWanted ||= get().isLoadingMore;
      set({ isLoading: true, isLoadingMore: false, ...(isAsked && { hasFailed: false }) });
      try {
        const { query } = get();
        // Only a search has to know first what the device can do.
        const offers = query ? await learnOffers(client) : void learnOffers(client);
        const isScan = query !== "" && offers !== undefined && !offers.search_query;
        const ask = () => (isScan ? withTitle(client, query) : read(client, 0));
        const page = await changes.ask(ask, () => isNewest() && !isOver());
        if (!page) return;
        const isDeep = offset > PAGE;
        const before = get().meetings;
        if (!isDeep) offset = page.length;
        const meetings = mergeMeetingList(page, isDeep ? before : []);
        set({
          meetings: JSON.stringify(meetings) === JSON.stringify(before) ? before : meetings,
          isLoaded: true,
          hasFailed: false,
          ...(!isDeep && { hasMore: !isScan && page.length === PAGE }),
        });
        remember();
        await followOlder(client, page, () => !isNewest() || isOver());
      } catch (error) {
        if (!isNewest()) return;
        console.warn("[meeting] the list couldn't be loaded:", error);
        set({ hasFailed: true });
      } finally {
        if (isNewest()) set({ isLoading: false });
        follow();
      }
      if (isNewest() && isMoreWanted && !get().hasFailed) await meetingList.more();
    });
  },

  async more(): Promise<void> {
    const client = getCurrentLocalServerClient();
    const { isLoading, isLoadingMore, hasMore } = get();
    isMoreWanted = isLoading && hasMore;
    if (!client || isLoading || isLoadingMore || !hasMore) return;
    await lists.ask(async (isNewest) => {
      set({ isLoadingMore: true, hasFailed: false });
      try {
        // One row earlier: should the list have moved, the row that was there last tells.
        const ask = () => read(client, Math.max(0, offset - 1));
        const page = await changes.ask(ask, isNewest);
        if (!page) return;
        const { meetings } = get();
        const hasMoved = offset > 0 && !meetings.some(({ id }) => id === page[0]?.id);
        if (hasMoved) {
          // Rows above were deleted elsewhere. Going back a page shows what would have been left out.
          offset = Math.max(0, offset - PAGE);
          set({ isLoadingMore: false });
          await meetingList.more();
          return;
        }
        offset = Math.max(0, offset - 1) + page.length;
        set({ meetings: appendMeetingPage(meetings, page), hasMore: page.length === PAGE });
      } catch (error) {
        if (!isNewest()) return;
        console.warn("[meeting] more of the list couldn't be loaded:", error);
        set({ hasFailed: true });
      } finally {
        if (isNewest()) set({ isLoadingMore: false });
      }
    });
  },

  async search(query: string): Promise<void> {
    if (query === get().query) return;
    offset = 0;
    isMoreWanted = false;
    set({ query, hasMore: false, isLoadingMore: false, isLoaded: get().meetings.length > 0 });
    await meetingList.refresh();
  },

  /** Opens one meeting, however old it is, with all that was said in it. */
  reveal: (client: LocalServerClient | undefined, id: string): Promise<"shown" | "gone" | "failed"> =>
    reveals.ask(async (isNewest) => {
      const { meetings, opened } = get();
      if (opened?.id !== id) set({ opened: meetings.find((meeting) => meeting.id === id), isOpenedWhole: false });
      if (!client) return "failed";
      const isOver = makeConnectionGuard(client.deviceSn);
      void learnOffers(client);
      try {
        const meeting = await changes.ask(
          () => client.getMeeting(id),
          () => isNewest() && !isOver(),
        );
        if (!meeting) return "shown";
        set({ opened: meeting, isOpenedWhole: true });
        if (get().meetings.some((one) => one.id === id)) meetingList.put(meeting);
        return "shown";
      } catch (error) {
        if (!isNewest() || isOver()) return "shown";
        console.warn("[meeting] a meeting couldn't be opened:", error);
        return isNotFound(error) ? "gone" : "failed";
      }
    }),

  /** A meeting as the device has just told it. */
  put(meeting: Meeting): void {
    const { meetings, query, opened } = get();
    const isKnown = meetings.some(({ id }) => id === meeting.id);
    if (opened?.id === meeting.id) set({ opened: meeting });
    if (!isKnown && (query || opened?.id === meeting.id)) return;
    if (!isKnown) offset++;
    set({ meetings: mergeMeetingSnapshot(meetings, meeting) });
    remember();
    follow();
  },

  /** The device has taken a change of the user, of which nothing that is on its way knows. */
  changed: (): void => changes.made(),

  remove(id: string): void {
    const { meetings, opened } = get();
    meetingList.changed();
    if (opened?.id === id) {
      // Whoever still asks for it needn't hear that it has gone.
      reveals.drop();
      set({ opened: undefined });
    }
    const rest = meetings.filter((meeting) => meeting.id !== id);
    offset = Math.max(0, offset - (meetings.length - rest.length));
    set({ meetings: rest });
    remember();
  },

  /** Somebody looks at the list, until the result is called. */
  watch(): () => void {
    followers++;
    // Other computers record, too. A page that is on its way comes first.
    const endNews = lookForNews(() => void (get().isLoadingMore || meetingList.refresh({ isAsked: false })));
    const off = useConnectionStore.subscribe(({ result, targetSn }, before) => {
      if (result !== before.result || targetSn !== before.targetSn) void meetingList.open(targetSn ?? undefined);
    });
    follow();
    return () => {
      followers--;
      off();
      endNews();
      clearTimeout(timer);
    };
  },
};
