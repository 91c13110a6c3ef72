import { act, fireEvent, render, renderHook, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { copyReferences } from "./copied-references.ts";
import { useInlineFiles } from "./use-inline-files.ts";

afterEach(() => useChatStore.setState({ pendingAttachments: [] }));

test("a reference keeps its place while the user is elsewhere, but not in a later message", () => {
  const bills = () => ({ type: "file", name: "Bills", path: "/Bills", contextLibraryType: "folder" }) as const;
  const show = (pendingAttachments: ReturnType<typeof bills>[]) =>
    act(() => useChatStore.setState({ pendingAttachments }));
  const { result, rerender } = renderHook(
    ({ draft }) =>
      useInlineFiles(
        useChatStore((state) => state.pendingAttachments),
        draft,
      ),
    { initialProps: { draft: "a" } },
  );
  const first = bills();
  show([first]);
  result.current.places.set("/Bills", 3);
  rerender({ draft: "b" });
  show([]);
  rerender({ draft: "a" });
  show([first]);
  expect(result.current.places.get("/Bills")).toBe(3);
  show([bills()]);
  expect(result.current.places.get("/Bills")).toBeUndefined();
});

test("what was copied with its references goes into another chat with them", async () => {
  const gas = { type: "file", name: "Gas", path: "/Gas", contextLibraryType: "file" } as const;
  useChatStore.setState({ pendingAttachments: [gas] });
  function Composer() {
    const { pendingAttachments } = useChatStore();
    const { copy, paste, places } = useInlineFiles(pendingAttachments, "a");
    return (
      <>
        <button onClick={() => copy(["/Gas"])}>Copy</button>
        <textarea onPaste={paste} defaultValue="And " />
        <output>{pendingAttachments.map(({ path }) => `${path} ${places.get(path ?? "")}`)}</output>
      </>
    );
  }
  render(<Composer />);
  fireEvent.click(screen.getByRole("button"));
  act(() => useChatStore.setState({ pendingAttachments: [] }));
  const clipboardData = new DataTransfer();
  copyReferences(clipboardData, {
    text: "is right?",
    references: ["/Gas", "/Stranger"].map((path) => ({ path, offset: 3 })),
  });
  const box = screen.getByRole<HTMLTextAreaElement>("textbox");
  box.setSelectionRange(4, 4);
  fireEvent.paste(box, { clipboardData });
  await waitFor(() => expect(screen.getByRole("status").textContent).toBe("/Gas 7"));

  const warning = vi.fn<(text: string) => void>();
  onTestFinished(showNoticesWith({ info: () => {}, warning, error: () => {} }));
  const full = Array.from({ length: 8 }, (_, at) => ({ ...gas, path: `/${at}` }));
  act(() => useChatStore.setState({ pendingAttachments: full }));
  fireEvent.paste(box, { clipboardData });
  await waitFor(() => expect(warning).toHaveBeenCalledOnce());
  expect(useChatStore.getState().pendingAttachments).toEqual(full);
});
