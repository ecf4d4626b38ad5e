// Notes every event; for all else, the tests of the process call `api` themselves.
window.heard = [];
for (const group of Object.values(api)) {
  for (const [name, subscribe] of Object.entries(group)) {
    if (/^on[A-Z]/.test(name) && !/^on(Chunk|End)$/.test(name)) {
      subscribe((payload) => window.heard.push([name, payload]));
    }
  }
}
api.app.reportFirstRender();
