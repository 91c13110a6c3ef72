const ENTRIES = "files";

const settled = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    request.addEventListener("success", () => resolve(request.result));
    request.addEventListener("error", () => reject(request.error ?? new Error("the browser's database failed")));
  });

function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open("morvane_uploads", 1);
  request.addEventListener("upgradeneeded", () => request.result.createObjectStore(ENTRIES, { keyPath: "id" }));
  return settled(request);
}
let database: Promise<IDBDatabase> | undefined;

/**
 * What is kept for the user until it has reached the device, and doesn't suit local storage. Undefined where it can't be
 * done; nothing depends on it.
 */
export async function inDatabase<T>(act: (entries: IDBObjectStore) => IDBRequest<T>): Promise<T | undefined> {
  if (!("indexedDB" in globalThis)) return undefined;
  try {
    database ??= openDatabase();
    return await settled(act((await database).transaction(ENTRIES, "readwrite").objectStore(ENTRIES)));
  } catch (error) {
    console.warn("[chat] the browser's database can't be used:", error);
    return undefined;
  }
}

/** The account leaves this computer. */
export const clearDatabase = (): Promise<unknown> => inDatabase((entries) => entries.clear());
