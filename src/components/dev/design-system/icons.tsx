import {
  AppWindow,
  AudioLines,
  Bell,
  CalendarClock,
  Check,
  ChevronRight,
  CircleAlert,
  CloudOff,
  Coins,
  Copy,
  Download,
  Ellipsis,
  FileText,
  Folder,
  History,
  House,
  Image,
  Info,
  LayoutGrid,
  MessagesSquare,
  Mic,
  NotebookText,
  PanelRight,
  Pencil,
  Pin,
  Plug,
  Plus,
  RefreshCw,
  Search,
  Server,
  Settings2,
  Share2,
  Shield,
  SquarePen,
  Tag,
  Trash2,
  TriangleAlert,
  Upload,
  X,
} from "lucide-react";
import { Section } from "./section.tsx";

/** Those that mean the same on every page. */
export const icons = {
  Add: Plus,
  "Agents’ apps": LayoutGrid,
  Alert: CircleAlert,
  Away: CloudOff,
  Close: X,
  Connections: Plug,
  Copy,
  Credits: Coins,
  Delete: Trash2,
  Device: Server,
  Done: Check,
  Download,
  Edit: Pencil,
  File: FileText,
  Folder,
  Further: ChevronRight,
  Home: House,
  Info,
  Meetings: AudioLines,
  Memory: NotebookText,
  Messengers: MessagesSquare,
  More: Ellipsis,
  "New chat": SquarePen,
  Notifications: Bell,
  Photo: Image,
  Pin,
  Privacy: Shield,
  "Run again": RefreshCw,
  Schedules: CalendarClock,
  Search,
  Settings: Settings2,
  Share: Share2,
  "Side panel": PanelRight,
  Speak: Mic,
  Tag,
  Upload,
  Versions: History,
  Warning: TriangleAlert,
  Window: AppWindow,
};

export const Icons = () => (
  <Section name="Icons" keywords="lucide sign">
    <ul className="grid grid-cols-[repeat(auto-fill,minmax(104px,1fr))] gap-2">
      {Object.entries(icons).map(([name, Icon]) => (
        <li key={name} className="grid justify-items-center gap-2 rounded-control border border-line px-1 py-3">
          <Icon className="size-5 text-secondary" strokeWidth={1.75} aria-hidden />
          <span className="max-w-full truncate text-caption text-tertiary">{name}</span>
        </li>
      ))}
    </ul>
  </Section>
);
