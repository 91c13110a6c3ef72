import { ChevronDown, History, LayoutGrid, List, MessageCircleQuestion, Search, X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useId, useMemo, useRef, useState } from "react";
import { BoundedMap } from "#shared/bounded-map.ts";
import { openNativeMediaPreview } from "#src/components/preview/native-preview.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { Tabs } from "#src/components/ui/tabs.tsx";
import { listSequence, runAround } from "#src/components/workspace/photos/index.ts";
import { useTranslation } from "#src/i18n/content.ts";
import { uiLocale } from "#src/i18n/index.ts";
import type { FoundFile } from "#src/services/device-files/search.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isComposing } from "#src/utils/composing.ts";
import { HitCount } from "./hit-count.tsx";
import { describeEntry } from "../hub/entry.tsx";
import { SearchGridCell, SearchRow } from "./search-result.tsx";
import {
  SEARCH_KINDS,
  SEARCH_ORDERS,
  SEARCH_TABS,
  type SearchKind,
  type SearchOrder,
  type SearchTab,
  shownResults,
  withoutFarMeanings,
} from "./shown-results.ts";
import { useIsOnClosedDisk } from "../use-disks.ts";
import { mediaAmong, OpenedFile } from "../opened-file.tsx";
import { useShownPlace } from "../shown-place.ts";
import { type DeviceSearch, useDeviceSearch } from "./use-device-search.ts";

const PAUSE_MS = 400;
const MOST_REMEMBERED = 8;
/** What was looked for on each device, the last one first. It goes with the page. */
const searched = new BoundedMap<string, readonly string[]>();

type AdvancedSearchOverlayProps = {
  client: LocalServerClient;
  initialKeyword: string;
  /** The folder that the user is in, by path and name. */
  folder: { path: string; name: string } | null;
  verifyExternalMedia: (path: string) => Promise<boolean>;
  isExcludedNow: (path: string) => boolean;
  onOpenFolder: (path: string) => void;
  /** Shows the file beside a chat that has it. */
  onAsk: (file: FoundFile) => void;
  onClose: () => void;
};

/** Finds files by names, by texts in them and by what they are about. */
export function AdvancedSearchOverlay(props: AdvancedSearchOverlayProps) {
  const { client, initialKeyword, folder, verifyExternalMedia, isExcludedNow, onOpenFolder, onAsk, onClose } = props;
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const [typed, setTyped] = useState(initialKeyword);
  const [tab, setTab] = useState<SearchTab>("all");
  const [kind, setKind] = useState<SearchKind>("all");
  const [order, setOrder] = useState<SearchOrder>("relevance");
  const [isInFolder, setInFolder] = useState(false);
  const [isGrid, setGrid] = useState(false);
  /** What Enter opens: the first one, unless the user has gone to another. It stays that while more is found. */
  const [markedPath, setMarkedPath] = useState<string>();
  /** For which words also what is far in meaning is shown. */
  const [unfolded, setUnfolded] = useState<string>();
  const [opened, setOpened] = useState<FoundFile>();
  if (useIsOnClosedDisk(opened?.path)) setOpened(undefined);
  const search = useDeviceSearch({ client, verifyExternalMedia, isExcludedNow });
  const place = useShownPlace();
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const hasMeanings = search.meanings !== "unavailable";

  const ask = (change: Partial<{ tab: SearchTab; kind: SearchKind; isInFolder: boolean }> = {}) => {
    setMarkedPath(undefined);
    const next = { tab, kind, isInFolder, ...change };
    void search.run({ ...next, keyword: typed, folder: next.isInFolder ? folder?.path : undefined });
  };
  // Enter may have asked already.
  const onPause = useEffectEvent((keyword: string) => keyword.trim() !== search.keyword && ask());
  useEffect(() => {
    const pause = setTimeout(() => onPause(typed), PAUSE_MS);
    return () => clearTimeout(pause);
  }, [typed]);

  const isGrouped = tab === "all" && order === "relevance";
  const all = useMemo(() => shownResults(search, { tab, kind, order, locale: uiLocale() }), [search, tab, kind, order]);
  const shown = useMemo(
    () => (isGrouped && unfolded !== search.keyword ? withoutFarMeanings(all, search) : all),
    [isGrouped, unfolded, all, search],
  );
  const marked = Math.max(
    shown.findIndex(({ path }) => path === markedPath),
    0,
  );
  const remember = () => {
    const last = searched.get(client.deviceSn) ?? [];
    const keyword = search.keyword;
    if (keyword)
      searched.set(client.deviceSn, [keyword, ...last.filter((one) => one !== keyword)].slice(0, MOST_REMEMBERED));
  };
  const open = async (item: FoundFile) => {
    const refuse = () => notify.error(t("contextLibrary.external.openToBrowse"), { id: "external-open-to-browse" });
    if (isExcludedNow(item.path)) return refuse();
    remember();
    try {
      if (!(await verifyExternalMedia(item.path))) return;
    } catch (cause) {
      notify.error(t("contextLibrary.external.verifyFailed"), { cause });
      return;
    }
    if (isExcludedNow(item.path)) return refuse();
    if (item.is_dir) {
      onOpenFolder(item.path);
      return onClose();
    }
    const media = listSequence(mediaAmong(shown));
    const at = media.placeOf(item.path);
    const ownWindow = at >= 0 && { ...runAround(media, at), canDelete: false };
    if (!ownWindow || !(await openNativeMediaPreview(client, ownWindow))) setOpened(item);
  };

  const mark = (next: number) => {
    setMarkedPath(shown[next]?.path);
    list.current?.querySelectorAll("[role=option]")[next]?.scrollIntoView({ block: "nearest" });
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (isComposing(event.nativeEvent)) return;
    const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };
    const step = steps[event.key];
    if (step !== undefined && shown.length > 0) {
      event.preventDefault();
      mark(Math.min(Math.max(marked + step, 0), shown.length - 1));
    } else if (event.key === "Enter") {
      event.preventDefault();
      const item = shown[marked];
      if (typed.trim() === search.keyword && item) return void open(item);
      ask();
    }
  };

  const result = (item: FoundFile) => {
    const at = shown.indexOf(item);
    const shared = {
      item,
      description: describeEntry(item, place(item.path)),
      client,
      keyword: search.keyword,
      id: `${id}-${at}`,
      marked: at === marked,
      onClick: () => void open(item),
      onPoint: () => setMarkedPath(item.path),
    };
    return isGrid ? (
      <SearchGridCell key={item.path} {...shared} />
    ) : (
      <SearchRow key={item.path} {...shared} displayPath={place(item.path)} />
    );
  };
  const group = (name: "meaning" | "words" | "all", items: readonly FoundFile[], note?: ReactNode) => {
    const title =
      name !== "all" && t(name === "meaning" ? "contextLibrary.search.byMeaning" : "contextLibrary.search.byWords");
    return (
      (items.length > 0 || note) && (
        <div key={name} className="pb-2">
          {title && <h3 className="px-3 pt-3 pb-1.5 text-footnote font-medium text-secondary">{title}</h3>}
          {items.length > 0 && (
            <div
              role="listbox"
              id={`${id}-${name}`}
              aria-label={title || t("contextLibrary.search.title")}
              className={isGrid ? "grid grid-cols-[repeat(auto-fill,minmax(130px,1fr))] gap-1 px-2" : ""}
            >
              {items.map(result)}
            </div>
          )}
          {note}
        </div>
      )
    );
  };
  const again = (text: string) => (
    <p role="status" className="flex items-center gap-2 px-3 py-2 text-small text-secondary">
      {text}
      <Button variant="link" size="sm" onClick={() => ask()}>
        {common("retry")}
      </Button>
    </p>
  );
  const bones = (
    <div role="status" aria-label={t("contextLibrary.search.searching")} className="px-3">
      {["w-2/5", "w-1/3"].map((width) => (
        <div key={width} className="flex h-14 items-center gap-3">
          <Skeleton className="size-10" />
          <Skeleton className={`h-4 ${width}`} />
        </div>
      ))}
    </div>
  );

  const more = search.isCut && search.byWords.length > 0 && (
    <p role="status" className="px-3 py-2 text-small text-secondary">
      {t("contextLibrary.sidebar.search.truncated", { count: search.byWords.length })}
    </p>
  );
  const byMeaning = new Set(search.byMeaning.map(({ path }) => path));
  const folded = all.length - shown.length;
  const state = stateOf(search);
  return (
    <>
      <Modal
        open
        onClose={onClose}
        appearance="legacy"
        closable={false}
        width="max-w-200"
        ariaLabel={t("contextLibrary.search.title")}
        className="h-[min(640px,85vh)]"
        bodyClassName="flex min-h-0 flex-1 flex-col overflow-hidden"
      >
        <div className="flex h-15 shrink-0 items-center gap-4 pr-4 pl-9">
          <Search className="size-4.5 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
          <input
            type="text"
            role="combobox"
            aria-expanded={shown.length > 0}
            aria-controls={isGrouped ? `${id}-meaning ${id}-words` : `${id}-all`}
            aria-activedescendant={shown.length > 0 ? `${id}-${marked}` : undefined}
            aria-label={t("contextLibrary.search.title")}
            placeholder={t("contextLibrary.search.placeholder")}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- who opens the search writes at once
            autoFocus
            value={typed}
            className="min-w-0 flex-1 bg-transparent text-title outline-none placeholder:text-tertiary"
            onChange={(event) => setTyped(event.target.value)}
            onKeyDown={onKeyDown}
          />
          <IconTooltipButton
            label={common("close")}
            className="grid size-8 cursor-pointer place-items-center rounded-control text-rest hover:bg-fill hover:text-primary"
            onClick={onClose}
          >
            <X className="size-4.5" strokeWidth={1.75} aria-hidden />
          </IconTooltipButton>
        </div>
        <div className="flex shrink-0 items-end gap-1 border-b border-line px-6">
          <Tabs
            ariaLabel={t("contextLibrary.search.ways")}
            className="min-w-0 flex-1 border-none"
            value={tab}
            onChange={(next) => {
              setTab(next as SearchTab);
              ask({ tab: next as SearchTab });
            }}
            items={SEARCH_TABS.filter((one) => one !== "semantic" || hasMeanings).map((one) => ({
              id: one,
              label: t(`contextLibrary.search.tabs.${one}`),
            }))}
          />
          <div className="flex shrink-0 items-center pb-1">
            {folder && (
              <Choice
                label={t("contextLibrary.search.where")}
                value={isInFolder ? "folder" : "device"}
                values={{
                  device: t("contextLibrary.search.everywhere"),
                  folder: t("contextLibrary.search.inFolder", { name: folder.name }),
                }}
                onChoose={(next) => {
                  setInFolder(next === "folder");
                  ask({ isInFolder: next === "folder" });
                }}
              />
            )}
            <Choice
              label={t("contextLibrary.search.kind")}
              value={kind}
              values={namesOf(SEARCH_KINDS, (one) => t(`contextLibrary.search.kinds.${one}`))}
              onChoose={(next) => {
                setKind(next);
                ask({ kind: next });
              }}
            />
            <Choice
              label={t("contextLibrary.search.order")}
              value={order}
              values={namesOf(SEARCH_ORDERS, (one) => t(`contextLibrary.search.orders.${one}`))}
              onChoose={setOrder}
            />
            <IconTooltipButton
              label={t(isGrid ? "contextLibrary.search.asList" : "contextLibrary.search.asPictures")}
              className="grid size-8 cursor-pointer place-items-center rounded-control text-rest hover:bg-fill hover:text-primary"
              onClick={() => setGrid(!isGrid)}
            >
              {isGrid ? <List className="size-4" aria-hidden /> : <LayoutGrid className="size-4" aria-hidden />}
            </IconTooltipButton>
          </div>
        </div>
        <HitCount count={[search.words, search.meanings].includes("running") ? undefined : all.length} />
        <div
          ref={list}
          role="group"
          aria-label={t("contextLibrary.search.title")}
          className="min-h-0 flex-1 overflow-y-auto px-3 py-1"
        >
          {search.keyword === "" && (
            <Remembered keywords={searched.get(client.deviceSn) ?? []} onChoose={(keyword) => setTyped(keyword)} />
          )}
          {state === "failed" && again(t("contextLibrary.search.failed"))}
          {state === "nothing" && shown.length === 0 && (
            <p role="status" className="px-3 py-3 text-small text-secondary">
              {t("contextLibrary.search.nothing")}
            </p>
          )}
          {state === "shown" &&
            (isGrouped ? (
              <>
                {hasMeanings &&
                  group(
                    "meaning",
                    shown.filter(({ path }) => byMeaning.has(path)),
                    search.meanings === "running"
                      ? bones
                      : search.meanings === "failed"
                        ? again(t("contextLibrary.search.meaningFailed"))
                        : folded > 0 && (
                            <Button
                              variant="link"
                              size="sm"
                              className="px-3"
                              onClick={() => setUnfolded(search.keyword)}
                            >
                              {t("contextLibrary.search.farther", { count: folded })}
                            </Button>
                          ),
                  )}
                {group(
                  "words",
                  shown.filter(({ path }) => !byMeaning.has(path)),
                  search.words === "running" && search.byWords.length === 0
                    ? bones
                    : search.words === "failed"
                      ? again(t("contextLibrary.search.wordsFailed"))
                      : more,
                )}
              </>
            ) : (
              <>
                {group("all", shown)}
                {[search.words, search.meanings].includes("running") && shown.length === 0 && bones}
                {search.words === "failed" && again(t("contextLibrary.search.wordsFailed"))}
                {more}
                {search.meanings === "failed" && again(t("contextLibrary.search.meaningFailed"))}
              </>
            ))}
        </div>
      </Modal>
      {opened && (
        <OpenedFile
          client={client}
          file={opened}
          among={() => shown}
          headerActions={
            <IconTooltipButton
              label={t("contextLibrary.chat.open")}
              className="grid size-8 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill hover:text-primary"
              onClick={() => {
                onAsk(opened);
                onClose();
              }}
            >
              <MessageCircleQuestion className="size-4" strokeWidth={1.75} aria-hidden />
            </IconTooltipButton>
          }
          onClose={() => setOpened(undefined)}
        />
      )}
    </>
  );
}

const namesOf = <Value extends string>(values: readonly Value[], nameOf: (value: Value) => string) =>
  Object.fromEntries(values.map((value) => [value, nameOf(value)])) as Record<Value, string>;

type ChoiceProps<Value extends string> = {
  label: string;
  value: Value;
  values: Record<Value, string>;
  onChoose: (value: Value) => void;
};

/** What is chosen, and a way to choose something else. */
function Choice<Value extends string>({ label, value, values, onChoose }: ChoiceProps<Value>) {
  const items = Object.entries<string>(values).map(([key, name]) => ({ key, label: name, selected: key === value }));
  return (
    <Dropdown placement="bottomRight" items={items} onSelect={(key) => onChoose(key as Value)}>
      <Button variant="ghost" size="toolbar" aria-label={`${label}: ${values[value]}`} className="px-2 text-secondary">
        {values[value]}
        <ChevronDown className="size-3.5 text-rest" strokeWidth={1.75} aria-hidden />
      </Button>
    </Dropdown>
  );
}

/** "Nothing found" is only said when all that was asked has answered. */
function stateOf({
  keyword,
  words,
  meanings,
  byWords,
  byMeaning,
}: DeviceSearch): "idle" | "shown" | "failed" | "nothing" {
  if (keyword === "") return "idle";
  const ways = [words, meanings].filter((way) => way !== "idle" && way !== "unavailable");
  if (byWords.length + byMeaning.length > 0 || ways.includes("running")) return "shown";
  if (ways.length > 0 && ways.every((way) => way === "failed")) return "failed";
  return ways.includes("failed") ? "shown" : "nothing";
}

function Remembered({ keywords, onChoose }: { keywords: readonly string[]; onChoose: (keyword: string) => void }) {
  const { t } = useTranslation("content");
  if (keywords.length === 0)
    return <p className="px-3 py-3 text-small text-tertiary">{t("contextLibrary.search.hint")}</p>;
  return (
    <section aria-label={t("contextLibrary.search.before")} className="pt-2">
      {keywords.map((keyword) => (
        <button
          key={keyword}
          type="button"
          className="flex h-9 w-full cursor-pointer items-center gap-3 rounded-control px-3 text-left text-small hover:bg-fill"
          onClick={() => onChoose(keyword)}
        >
          <History className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
          <span className="truncate">{keyword}</span>
        </button>
      ))}
    </section>
  );
}
