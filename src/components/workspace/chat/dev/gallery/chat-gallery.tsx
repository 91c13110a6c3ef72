import { Tabs, useTabs } from "#src/components/ui/tabs.tsx";
import { GalleryPage } from "#src/components/dev/gallery-page.tsx";
import { ChatGalleryMarkdown } from "./markdown-gallery.tsx";
import { PlaybackGallery } from "./playback-gallery.tsx";
import { ChatGalleryStates } from "./state-gallery.tsx";

const views = new Map([
  ["states", <ChatGalleryStates key="states" />],
  ["playback", <PlaybackGallery key="playback" />],
  ["markdown", <ChatGalleryMarkdown key="markdown" />],
]);

/** The chat's own components with fixed texts instead of a device. Nothing is sent. */
export function ChatGallery() {
  const tabs = useTabs("states");
  return (
    <GalleryPage title="Chat" className="max-w-260">
      <div className="pb-5">
        <Tabs
          {...tabs}
          ariaLabel="Views"
          items={[
            { id: "states", label: "States" },
            { id: "playback", label: "Playback" },
            { id: "markdown", label: "Markdown" },
          ]}
        />
      </div>
      {views.get(tabs.value)}
    </GalleryPage>
  );
}
