import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { type LocalServerClient, LocalTransportError } from "#src/services/local-server/index.ts";
import { useFacePhotos } from "./use-face-photos.ts";

test("all pictures of somebody come, each page as a longer list, also after one has failed", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const asked: number[] = [];
  const all = Array.from({ length: 6000 }, (_, at) => ({ face_id: at + 1, path: `/${at}.jpg`, taken_at: 9000 - at }));
  const client = {
    listFaceClusterPhotos: (_: unknown, limit = 0) => {
      asked.push(limit);
      if (asked.length === 2) return Promise.reject(new Error("away"));
      return Promise.resolve({ cluster_id: 1, photos: all.slice(0, limit) });
    },
  } as unknown as LocalServerClient;
  const { result } = renderHook(() => useFacePhotos(client, 1, 6000));
  for (let step = 0; step < 6; step++) {
    await act(() => vi.advanceTimersByTimeAsync(3100));
  }
  expect(result.current.source.total).toBe(6000);
  expect(asked).toEqual([2500, 5000, 5000, 6000]);
  expect(result.current.facesOf(new Set(["/7.jpg"]))).toEqual([8]);
});

test("a long list that can't be had is asked for ever more rarely", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const photos = Array.from({ length: 2500 }, (_, at) => ({ face_id: at + 1, path: `/${at}.jpg`, taken_at: 9 }));
  let asked = 0;
  const client = {
    listFaceClusterPhotos: async () => {
      if (asked++) throw new Error("away");
      return { cluster_id: 1, photos };
    },
  } as unknown as LocalServerClient;
  renderHook(() => useFacePhotos(client, 1, 60_000));
  for (let step = 0; step < 100; step++) {
    await act(() => vi.advanceTimersByTimeAsync(3000));
  }
  expect(asked).toBeGreaterThan(4);
  expect(asked).toBeLessThan(10);
});

test("pictures that were chosen before they were listed go to somebody else, too", async () => {
  const photos = Array.from({ length: 3000 }, (_, at) => ({ face_id: at + 1, path: `/${at}.jpg`, taken_at: 9 }));
  const moved: number[] = [];
  const client = {
    listFaceClusterPhotos: async (_: unknown, limit = 0) => ({ cluster_id: 1, photos: photos.slice(0, limit) }),
    reassignFacePhotos: async (_: unknown, faces: readonly number[]) => void moved.push(...faces),
  } as unknown as LocalServerClient;
  const { result } = await act(async () => renderHook(() => useFacePhotos(client, 1, 3000)));
  await result.current.move(new Set(["/7.jpg", "/2999.jpg"]), { name: "Ada" });
  expect(new Set(moved)).toEqual(new Set([8, 3000]));
});

test("pictures that have gone to somebody new aren't given away twice because the answer was lost", async () => {
  const photos = [1, 2].map((face_id) => ({ face_id, path: `/${face_id}.jpg`, taken_at: 9 }));
  const client = {
    listFaceClusterPhotos: async () => ({ cluster_id: 1, photos }),
    reassignFacePhotos: async () => {
      photos.pop();
      throw new LocalTransportError("gone", "connection_reset", "connect", 1, true);
    },
  } as unknown as LocalServerClient;
  const { result } = await act(async () => renderHook(() => useFacePhotos(client, 1, 2)));
  await result.current.move(new Set(["/2.jpg"]), { name: "Ada" });
  // What the device still has here wasn't moved.
  client.reassignFacePhotos = () =>
    Promise.reject(new LocalTransportError("gone", "connection_reset", "connect", 1, true));
  await expect(result.current.move(new Set(["/1.jpg"]), { name: "Ada" })).rejects.toThrow("gone");
});
