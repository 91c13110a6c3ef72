/** What an agent can read. */
export const CHAT_FILE_ACCEPT =
  "image/*,video/*,audio/*,text/*,.pdf,.doc,.docx,.xls,.xlsx,.ppt,.pptx,.csv,.md,.json,.html,.epub,.zip";

let open: HTMLInputElement | undefined;

/** Lets the user choose files in the system's own dialog. */
export function openChatFilePicker(onFiles: (files: File[]) => void, accept = CHAT_FILE_ACCEPT): void {
  open?.remove();
  const picker = document.createElement("input");
  Object.assign(picker, { type: "file", multiple: true, accept, hidden: true });
  const end = () => {
    picker.remove();
    if (open === picker) open = undefined;
  };
  picker.addEventListener(
    "change",
    () => {
      const files = [...(picker.files ?? [])];
      end();
      if (files.length > 0) onFiles(files);
    },
    { once: true },
  );
  // macOS gives up on the dialog of an element that isn't in the page.
  document.body.append(picker);
  open = picker;
  try {
    picker.click();
  } catch (error) {
    end();
    throw error;
  }
}
