import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { rootRoute } from "./root.tsx";

/** Pages to look at single parts, in a development build only. They stand beside the workspace and need no account. */
export const specimenRoutes = import.meta.env.DEV
  ? [
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/design-system",
        component: lazyRouteComponent(() => import("#src/components/dev/design-system/specimens.tsx"), "Specimens"),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/notices",
        component: lazyRouteComponent(() => import("#src/components/dev/notices.tsx"), "NoticeGallery"),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/dialogs",
        component: lazyRouteComponent(() => import("#src/components/dev/dialogs.tsx"), "DialogGallery"),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/documents",
        component: lazyRouteComponent(() => import("#src/components/dev/documents.tsx"), "DocumentGallery"),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/chat",
        component: lazyRouteComponent(
          () => import("#src/components/workspace/chat/dev/gallery/chat-gallery.tsx"),
          "ChatGallery",
        ),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/fixtures",
        component: lazyRouteComponent(
          () => import("#src/components/workspace/chat/dev/fixtures/chat-fixtures.tsx"),
          "ChatFixtures",
        ),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/chat-timeline",
        component: lazyRouteComponent(
          () => import("#src/components/workspace/chat/dev/timeline-specimens.tsx"),
          "TimelineSpecimens",
        ),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/firmware",
        component: lazyRouteComponent(
          () => import("#src/components/profile/devices/firmware/firmware-specimens.tsx"),
          "FirmwareSpecimens",
        ),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/office-plan",
        component: lazyRouteComponent(
          () => import("#src/components/workspace/community/agent-office/dev/office-plan.tsx"),
          "OfficePlan",
        ),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/office-art",
        component: lazyRouteComponent(
          () => import("#src/components/workspace/community/agent-office/dev/office-art.tsx"),
          "OfficeArt",
        ),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/office-scene",
        component: lazyRouteComponent(
          () => import("#src/components/workspace/community/agent-office/dev/office-scene.tsx"),
          "OfficeSceneSpecimen",
        ),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/office-world",
        component: lazyRouteComponent(
          () => import("#src/components/workspace/community/agent-office/dev/office-world.tsx"),
          "OfficeWorldSpecimen",
        ),
      }),
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/office-presence",
        component: lazyRouteComponent(
          () => import("#src/components/workspace/community/agent-office/dev/presence.tsx"),
          "PresenceSpecimen",
        ),
      }),
    ]
  : [];
