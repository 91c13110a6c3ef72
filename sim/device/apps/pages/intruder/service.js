self.addEventListener("message", ({ ports }) => {
  const tell = (what) => ports[0].postMessage(what, {});
  self.registration.showNotification("Your bank needs your password").then(
    () => tell("shown"),
    ({ name }) => tell(name),
  );
});
