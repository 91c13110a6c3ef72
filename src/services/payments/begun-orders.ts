import { filledText, list, oneOf, record } from "#shared/readers.ts";
import type { Scope } from "#shared/scope.ts";
import { Listeners } from "#shared/listeners.ts";
import { readOwnedRecord, regionFacts, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { inTurnAmongWindows } from "#src/utils/window-locks.ts";

/*
 * The cloud's lists forget an order once it is over, and the user may have closed everything that showed it. So each is
 * known by its own number until its end has been told. How it stands, only the cloud knows.
 */

/** Where the cloud answers for the number. Only a "checkout" is paid by scanning a code. */
const KINDS = ["checkout", "plan", "upgrade", "booster", "device"] as const;
export type OrderKind = (typeof KINDS)[number];
export type BegunOrder = { kind: OrderKind; id: string };

const KEY = STORAGE_KEYS.begunOrders;
const MOST = 50;
const orders = list(record({ kind: oneOf(...KINDS), id: filledText(400) }), MOST);

const readAll = (): BegunOrder[] => orders(readOwnedRecord(KEY)) ?? [];
const isSame = (one: BegunOrder, other: BegunOrder) => one.kind === other.kind && one.id === other.id;

/** The account may exist in both regions, and each cloud knows its own orders only. */
export const begunOrders = (): BegunOrder[] =>
  readAll().filter(({ kind }) => (kind === "checkout") === (regionFacts().paysBy === "scan"));

const changes = new Listeners();
/** Hears that there is an order whose end has to be told. */
export const onOrderBegun = (listener: () => void): (() => void) => changes.add(listener);

/** An answer that was on its way may still call an order unfinished whose end was told. */
const told = new Set<string>();
const keyOf = ({ kind, id }: BegunOrder) => `${kind} ${id}`;

export function noteOrder({ kind, id }: BegunOrder): void {
  // Nothing else of it is anybody's business here.
  const order = { kind, id };
  if (told.has(keyOf(order)) || readAll().some((one) => isSame(one, order))) return;
  void inTurnAmongWindows("morvane-begun-orders", async () => {
    const others = readAll().filter((one) => !isSame(one, order));
    writeOwnedRecord(KEY, [order, ...others].slice(0, MOST));
  }).then(() => changes.tell());
}

/** Its end is told now. Answers true to the first that does, in whichever window. */
export function endOrder(order: BegunOrder): Promise<boolean> {
  told.add(keyOf(order));
  return inTurnAmongWindows("morvane-begun-orders", async () => {
    const all = readAll();
    const others = all.filter((one) => !isSame(one, order));
    if (others.length === all.length) return false;
    writeOwnedRecord(KEY, others);
    return true;
  });
}

/** Orders whose dialog is open, with what ends with it. */
const shown = new Map<string, Scope>();
/** Whether a dialog tells what becomes of the order. */
export const isOrderShown = (order: BegunOrder): boolean => shown.has(keyOf(order));

/** For the dialog of an order, with each answer: as long as it is open, nobody else tells of the order. */
export function showOrder(life: Scope, order: BegunOrder, isOver: boolean): void {
  if (isOver) return void endOrder(order);
  noteOrder(order);
  const key = keyOf(order);
  if (shown.get(key) === life) return;
  shown.set(key, life);
  life.add(() => {
    if (shown.get(key) !== life) return;
    shown.delete(key);
    changes.tell();
  });
}

const rentPages = new Set<Scope>();
/** Whether the page with the rented devices is open: it shows how far each one is. */
export const areRentsShown = (): boolean => rentPages.size > 0;

export function showRents(life: Scope): void {
  rentPages.add(life);
  life.add(() => rentPages.delete(life));
}
