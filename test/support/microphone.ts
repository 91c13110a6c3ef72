/** Runs in a page, and gives it a microphone that hums, or one that it may not use. */
export const microphone = (isAllowed: boolean) => {
  navigator.mediaDevices.getUserMedia = async () => {
    if (!isAllowed) throw new DOMException("denied", "NotAllowedError");
    const audio = new AudioContext();
    Object.assign(globalThis, { hum: audio });
    const hum = audio.createOscillator();
    const output = audio.createMediaStreamDestination();
    hum.connect(output);
    hum.start();
    return output.stream;
  };
};

/** Runs in that page, and answers for how many seconds it has hummed. */
export const hummed = (): number => (globalThis as unknown as { hum?: AudioContext }).hum?.currentTime ?? 0;
