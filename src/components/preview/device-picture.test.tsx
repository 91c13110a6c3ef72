import { cleanup, fireEvent, render, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { clearLocalServerTokens, keepToken } from "#src/services/local-server/auth/device-tokens.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { DevicePicture } from "./device-picture.tsx";

afterEach(cleanup);

test.each([
  ["in the workspace", chatForTest, false],
  ["in a window that is connected to no device", clientForTest, true],
])("a picture whose token has ended gets the next one; one that is gone is told: %s", async (_, begin, isNamed) => {
  const { client, device } = await begin();
  const gone = vi.fn();
  const address = client.getThumbnailUrl("/lake.png");
  const { container } = render(<DevicePicture src={address} {...(isNamed && { client })} onError={gone} />);
  const picture = container.querySelector("img")!;

  keepToken(device.sn, "next", Date.now() / 1000 + 3600);
  fireEvent.error(picture);
  await waitFor(() => expect(picture.src).toBe(client.getThumbnailUrl("/lake.png")));
  expect(gone).not.toHaveBeenCalled();
  fireEvent.error(picture);
  expect(gone).toHaveBeenCalledOnce();
});

test("a picture that a new window asks for before it has a token comes as soon as there is one", async () => {
  const { client: signedIn, device } = await clientForTest();
  clearLocalServerTokens(device.sn);
  const ensureAuth = async () => keepToken(device.sn, "first", Date.now() / 1000 + 3600);
  const client = { ...signedIn, ensureAuth };
  const gone = vi.fn();
  const { container } = render(
    <DevicePicture src={client.getThumbnailUrl("/lake.png")} client={client} onError={gone} />,
  );
  const picture = container.querySelector("img")!;
  expect(picture.src).not.toContain("token=");
  fireEvent.error(picture);
  await waitFor(() => expect(picture.src).toContain("token=first"));
  expect(gone).not.toHaveBeenCalled();
});

test("a picture that may be clear stands on white once it is there, if that can't be seen beside it", () => {
  const isOnWhite = (name: string, width: number, height: number) => {
    const address = `http://device/api/v1/file/thumbnail?path=/${name}`;
    const drawn = (look: string) => <DevicePicture src={address} fit="contain" className={look} onError={() => {}} />;
    const { container, rerender } = render(drawn("opacity-0"));
    const picture = container.querySelector("img")!;
    const sizes = { naturalWidth: 400, naturalHeight: 300, clientWidth: width, clientHeight: height };
    for (const [side, value] of Object.entries(sizes)) Object.defineProperty(picture, side, { value });
    const before = "onWhite" in picture.dataset;
    fireEvent.load(picture);
    // It may look different later.
    rerender(drawn("opacity-100"));
    return [before, "onWhite" in picture.dataset];
  };
  expect([isOnWhite("a.png", 200, 150), isOnWhite("a.png", 200, 200), isOnWhite("a.jpg", 200, 150)]).toEqual([
    [false, true],
    [false, false],
    [false, false],
  ]);
});
