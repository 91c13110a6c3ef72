import type { AgreementDocuments } from "../agreements.ts";

export const documents: AgreementDocuments = {
  "terms-of-service": {
    title: "Terms of service",
    paragraphs: [
      "Morvane Tolv connects this computer with a device that belongs to you. Your account shows the cloud which devices are yours; it is personal, and you are responsible for what happens under it.",
      "Agents act on your behalf, with the files, accounts and applications that you give them. Check what matters before you rely on it: an agent can be wrong.",
      "Use the service for lawful purposes only. Don’t try to reach devices or accounts of others, and don’t use the agents to harm anyone.",
      "Your content stays yours. We ask for no right to it beyond what is needed to carry out what you ask for.",
      "You can stop at any time: remove your devices and delete your account in the settings. We may close accounts that break these terms, and say so beforehand wherever that is possible.",
    ],
  },
  "privacy-policy": {
    title: "Privacy policy",
    paragraphs: [
      "Your conversations, files, photos and recordings are kept on your device, not in our cloud.",
      "The cloud keeps what signing in needs: your e-mail address or phone number, your name and picture if you give them, your sign-ins of the last months, and the serial numbers and names of your devices.",
      "When you use a cloud model, what you send to it passes through our cloud to that model. It isn’t kept there once the answer has been given.",
      "Reports about crashes and performance leave this computer only after you have allowed it, and they carry none of your content.",
      "You can see, correct and delete your data in the account settings. Deleting the account deletes everything that the cloud keeps about you.",
    ],
  },
  "ai-feature-notice": {
    title: "AI feature notice",
    paragraphs: [
      "Answers, summaries and pictures are made by AI models. They can be incomplete, out of date or wrong.",
      "Don’t use them as the only ground for medical, legal or financial decisions.",
      "Agents ask before they do something that can’t be undone. What you allow once can be taken back in the settings.",
    ],
  },
  "personal-information-collection": {
    title: "Personal information that we collect",
    paragraphs: [
      "To sign in: e-mail address or phone number, password in a form that can’t be read back, and time and kind of each sign-in.",
      "To find your devices: serial number, name, model and network addresses of each device.",
      "If you give it: name, picture and a second e-mail address for recovery.",
    ],
  },
  "iot-device-privacy": {
    title: "Device privacy policy",
    paragraphs: [
      "Your device keeps what you store on it and what its agents learn. It sends the cloud its own state: serial number, name, version, load and network addresses.",
      "Microphones and cameras that you connect are used only while a feature that you started needs them.",
      "Resetting the device deletes everything on it. Removing it from your account ends the cloud’s access to it.",
    ],
  },
  "third-party-information-sharing": {
    title: "Information shared with third parties",
    paragraphs: [
      "Signing in with Google or WeChat tells that provider that you use this service, and tells us who you are there.",
      "Cloud models of other providers receive what you send to them, without your name or your address.",
      "Services that you connect yourself receive what you or your agents send them.",
    ],
  },
};
