import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { usePhotoAlbumStore } from "./albums.ts";

test("a new album whose answer is lost is there once, and known to whoever fills it", async () => {
  const wrong = await eachCut(async () => {
    const { client, world } = await clientForTest();
    const { create, fetch } = usePhotoAlbumStore.getState();
    await fetch(client);
    const make = () => create(client, "Summer");
    let made: number | undefined;
    return {
      world,
      play: async () => void (made = await make().catch(make)),
      wrong: async (failure) => {
        const albums = (await client.listAlbums()).filter(({ title }) => title === "Summer");
        return failure === undefined && albums.length === 1 && albums[0]?.id === made ? undefined : `${albums.length}`;
      },
    };
  });
  expect(wrong).toEqual([]);
});
