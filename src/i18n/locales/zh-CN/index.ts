import { joined } from "#shared/joined.ts";
import chatGallery from "./chatGallery.json" with { type: "json" };
import notice from "./notice.json" with { type: "json" };
import common from "./common.json" with { type: "json" };
import auth from "./auth.json" with { type: "json" };
import authFirst from "./auth.first.json" with { type: "json" };
import chat from "./chat.json" with { type: "json" };
import chatFirst from "./chat.first.json" with { type: "json" };
import agent from "./agent.json" with { type: "json" };
import agentFirst from "./agent.first.json" with { type: "json" };
import privacy from "./privacy.json" with { type: "json" };
import profile from "./profile.json" with { type: "json" };
import profileFirst from "./profile.first.json" with { type: "json" };
import credits from "./credits.json" with { type: "json" };
import payments from "./payments.json" with { type: "json" };
import rental from "./rental.json" with { type: "json" };
import connections from "./connections.json" with { type: "json" };
import computer from "./computer.json" with { type: "json" };
import content from "./content.json" with { type: "json" };
import store from "./store.json" with { type: "json" };
import notifications from "./notifications.json" with { type: "json" };
import schedule from "./schedule.json" with { type: "json" };
import error from "./error.json" with { type: "json" };
import errorFirst from "./error.first.json" with { type: "json" };
import snapshot from "./snapshot.json" with { type: "json" };
import device from "./device.json" with { type: "json" };
import deviceSettings from "./deviceSettings.json" with { type: "json" };
import community from "./community.json" with { type: "json" };
import orvellShare from "./orvellShare.json" with { type: "json" };
import imChannel from "./imChannel.json" with { type: "json" };
import furnishing from "./furnishing.json" with { type: "json" };
import meeting from "./meeting.json" with { type: "json" };
import memory from "./memory.json" with { type: "json" };
import obsidian from "./obsidian.json" with { type: "json" };
import agentImport from "./agentImport.json" with { type: "json" };
import apps from "./apps.json" with { type: "json" };
import onboarding from "./onboarding.json" with { type: "json" };
import transfer from "./transfer.json" with { type: "json" };

export default {
  chatGallery,
  notice,
  common,
  auth: joined(authFirst, auth),
  chat: joined(chatFirst, chat),
  agent: joined(agentFirst, agent),
  privacy,
  profile: joined(profileFirst, profile),
  connections,
  credits,
  payments,
  rental,
  computer,
  content,
  store,
  notifications,
  schedule,
  error: joined(errorFirst, error),
  snapshot,
  device,
  deviceSettings,
  community,
  orvellShare,
  imChannel,
  furnishing,
  meeting,
  memory,
  obsidian,
  agentImport,
  apps,
  onboarding,
  transfer,
};
