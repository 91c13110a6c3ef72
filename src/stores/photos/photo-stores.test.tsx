import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { LocalServerError } from "#src/services/local-server/index.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { loadAiAlbumLanding } from "./ai-landing.ts";
import { deliverFaceClusterDeepLink, type FaceCluster, listFaces } from "./people.ts";
import {
  readSceneAlbumCover,
  reconcileDeletedSceneAlbumCovers,
  removeSceneAlbumCoversForPaths,
  writeSceneAlbumCover,
} from "./scene-covers.ts";
import { usePhotoMapPages } from "./use-photo-map-pages.ts";

test("deleting photos of a place skips none of the next page", async () => {
  const there = Array.from({ length: 250 }, (_, at) => `${at}`);
  let reads = 0;
  const load = async (page: number, size: number) => ({
    items: there.slice((page - 1) * size, page * size),
    total: (reads++, there.length),
  });
  const { result, rerender } = renderHook(
    ({ refreshKey }) => usePhotoMapPages({ load, pageSize: 100, refreshKey, keyOf: (item: string) => item }),
    { initialProps: { refreshKey: 0 } },
  );
  await waitFor(() => expect(result.current.items).toHaveLength(100));
  rerender({ refreshKey: 0 });
  expect(reads).toBe(1);
  const deleted = there.splice(20, 30);
  act(() => result.current.removeItems([...deleted, "of another place"]));
  while (result.current.hasMore) await act(() => result.current.loadMore());
  expect(result.current.items).toEqual(there);
  expect(result.current.total).toBe(220);
  // Read again, it stays as long as it was.
  there.unshift("new");
  rerender({ refreshKey: 1 });
  await waitFor(() => expect(result.current.items).toEqual(there));
});

test("a photo that is deleted while its place is read again, by another way to the device, stays away", async () => {
  const there = Array.from({ length: 250 }, (_, at) => `${at}`);
  const answers: (() => void)[] = [];
  const wayTo = (isSlow: boolean) => async (page: number, size: number) => {
    const answer = { items: there.slice((page - 1) * size, page * size), total: there.length };
    if (isSlow) await new Promise<void>((resolve) => void answers.push(resolve));
    return answer;
  };
  const { result, rerender } = renderHook(
    ({ load }) => usePhotoMapPages({ load, pageSize: 100, refreshKey: 0, keyOf: String }),
    { initialProps: { load: wayTo(false) } },
  );
  await waitFor(() => expect(result.current.items).toHaveLength(100));
  while (result.current.hasMore) await act(() => result.current.loadMore());
  rerender({ load: wayTo(true) });
  expect(result.current.items).toEqual(there);
  // The first page is on its way, then the second one.
  await act(async () => answers.shift()?.());
  act(() => result.current.removeItems(there.splice(20, 1)));
  const before = result.current.items;
  while (answers.length > 0) await act(async () => answers.shift()?.());
  expect(result.current.items).not.toBe(before);
  expect([result.current.items, result.current.total]).toEqual([there, 249]);
});

test("a place with thousands of photos is drawn a few times while it comes, also after a page has failed", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const there = Array.from({ length: 5000 }, (_, at) => `${at}`);
  const drawn = new Set<unknown>();
  const asked: number[] = [];
  const load = async (page: number, size: number) => {
    asked.push(page);
    if (asked.length === 9) throw new Error("away");
    return { items: there.slice((page - 1) * size, page * size), total: there.length };
  };
  const { result } = renderHook(() => {
    const pages = usePhotoMapPages({ load, pageSize: 100, refreshKey: 0, keyOf: String, readsOn: true });
    drawn.add(pages.items);
    return pages;
  });
  while (!result.current.isWhole) await act(() => vi.advanceTimersByTimeAsync(3000));
  expect(result.current.items).toEqual(there);
  expect(asked).toHaveLength(51);
  expect(drawn.size).toBeLessThan(20);
});

test("an empty list of the map doesn't look as if it began anew when it is read again", async () => {
  const load = vi.fn(async () => ({ items: [], total: 0 }));
  const { result, rerender } = renderHook(
    ({ refreshKey }) => usePhotoMapPages({ load, pageSize: 100, refreshKey, keyOf: String }),
    { initialProps: { refreshKey: 0 } },
  );
  expect(result.current.loading).toBe(true);
  await waitFor(() => expect(result.current.loading).toBe(false));
  rerender({ refreshKey: 1 });
  expect([load.mock.calls.length, result.current.loading]).toEqual([2, false]);
  await act(async () => {});
});

test("of what a device sorts by itself each part may fail alone", async () => {
  const fails = () => Promise.reject(new Error("away"));
  const face = (hidden: boolean) => ({ id: 1, name: "Mia", hidden });
  const device = (people: () => Promise<{ clusters: { id: number }[] }>, scenes = fails) => ({
    listFaceClusters: ({ type }: { type?: string } = {}) =>
      type === "human" ? people() : Promise.resolve({ clusters: [] }),
    listSceneCategoryCounts: scenes,
  });
  const partly = await loadAiAlbumLanding(device(async () => ({ clusters: [face(false)] })));
  expect(partly.humanClusters.map(({ name }) => name)).toEqual(["Mia"]);
  expect([partly.error, partly.faceStatus]).toEqual(["aiAlbumPartialUnavailable", { human: "ready", pet: "ready" }]);
  const hidden = await loadAiAlbumLanding(device(async () => ({ clusters: [face(true)] })));
  expect([hidden.humanClusters, hidden.hasHiddenClusters]).toEqual([[], { human: true, pet: false }]);
  const none = await loadAiAlbumLanding({ listFaceClusters: fails, listSceneCategoryCounts: fails });
  expect([none.error, none.hasHiddenClusters.human]).toEqual(["aiAlbumLoadFailed", undefined]);
});

test("everybody is listed, however many the device tells at once, and also by one that always tells the same", async () => {
  const all = Array.from({ length: 450 }, (_, at) => ({ id: at + 1, name: `P${at}`, hidden: false }));
  const deviceOf = (reads: boolean) => ({
    listFaceClusters: async ({
      offset = 0,
      limit = 0,
    }: { offset?: number | undefined; limit?: number | undefined } = {}) => ({
      clusters: all.slice(reads ? offset : 0, (reads ? offset : 0) + limit),
    }),
  });
  expect(await listFaces(deviceOf(true), "human", false)).toHaveLength(450);
  expect(await listFaces(deviceOf(false), "human", false)).toHaveLength(200);
});

test("a link opens somebody at once, hidden or not, and by the voice beyond the device's lists", async () => {
  const known = { id: 7, name: "Otto", hidden: true, relationship: "", updated_at: 0 };
  const open = async (id: number, placeholder?: FaceCluster) => {
    const shown: string[] = [];
    const client = {
      listFaceClusters: async ({ hidden }: { hidden?: boolean } = {}) => ({ clusters: hidden ? [known] : [] }),
      getVoiceFaceLinkByFace: async () => ({
        link: {
          voice_person: { id: 1, name: "Ann", meeting_count: 1, snippet_count: 1 },
          face_person: { id: 900, name: "Ann", photo_count: 4, hidden: false },
          revision: 1,
        },
      }),
      listFaceUserLabels: () => Promise.reject(new Error("away")),
    };
    const isOpen = await deliverFaceClusterDeepLink(client, id, placeholder, ({ name }) => shown.push(name));
    return [isOpen, shown];
  };
  expect(await open(7, { ...known, name: "O." })).toEqual([true, ["O.", "Otto"]]);
  expect(await open(7, { ...known, id: 8 })).toEqual([true, ["Otto"]]);
  expect(await open(900)).toEqual([true, ["Ann"]]);
  expect(await open(12)).toEqual([false, []]);
});

test("the cover of a scene stays until its file is gone for sure", async () => {
  await signedInPage();
  const sn = "MVT1";
  const owner = "somebody else";
  writeSceneAlbumCover(sn, "food", "/photos/a.jpg");
  writeSceneAlbumCover("MVT2", "food", "/photos/a.jpg");
  expect(() => writeSceneAlbumCover(sn, "food", "a.jpg")).toThrow();
  removeSceneAlbumCoversForPaths(sn, ["/photos"], owner);
  expect(readSceneAlbumCover(sn, "food")).toBe("/photos/a.jpg");
  const look = (answer: () => Promise<unknown>) =>
    reconcileDeletedSceneAlbumCovers({ deviceSn: sn, getFileDetail: answer } as never, ["/photos/a.jpg"], () => true);
  await look(() => Promise.resolve({}));
  await look(() => Promise.reject(new Error("away")));
  expect(readSceneAlbumCover(sn, "food")).toBe("/photos/a.jpg");
  await look(() => Promise.reject(new LocalServerError(60_004, "gone")));
  expect([readSceneAlbumCover(sn, "food"), readSceneAlbumCover("MVT2", "food")]).toEqual([undefined, "/photos/a.jpg"]);
});
