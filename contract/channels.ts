/**
 * Every request and event between pages and host, by the window whose bridge carries it.
 * The same name can stand in two windows: "companion:request" is a request of the panel and an event of the main window.
 */
export const channels = {
  main: {
    bridge: "desktop",
    requests: {
      load: "data:load",
      save: "data:save",
      dataSpace: "data:space",
      ready: "app:ready",
      zoom: "app:zoom",
      setMuted: "app:mute",
      clearCache: "app:clearCache",
      openFolder: "app:openFolder",
      finishClose: "app:finishClose",
      openText: "file:open",
      saveText: "file:save",
      exportBackup: "backup:export",
      previewBackup: "backup:preview",
      restoreBackup: "backup:restore",
      checkUpdate: "app:updateCheck",
      revealUpdate: "app:updateReveal",
      createWidget: "widget:create",
      closeWidget: "widget:close",
      modelKey: "model:key",
      runModel: "model:run",
      cancelModel: "model:cancel",
      generateMessageMedia: "model:media",
      transcribeVoice: "model:transcribe",
      bondMesh: "model:bondMesh",
      openCompanion: "companion:open",
      tellCompanion: "companion:tell",
      answerCompanion: "companion:done",
      openReplica: "replica:open",
      replicaReply: "replica:reply",
      tellReplica: "replica:tell",
      office: "office:action",
      jsTests: "office:js-tests",
      fullscreen: "reader:fullscreen",
    },
    events: {
      onClose: "app:beforeClose",
      onIncoming: "world:incoming",
      onChunk: "model:chunk",
      onCompanion: "companion:request",
      onCompanionAbort: "companion:abort",
      onReplicaRequest: "replica:request",
      onReplicaCancel: "replica:cancel",
      onReplicaClosed: "replica:closed",
      onFullscreen: "reader:fullscreen-changed",
    },
  },
  panel: {
    bridge: "companion",
    requests: { profile: "companion:state", request: "companion:request", stop: "companion:stop" },
    events: { onProfile: "companion:profile" },
  },
  reader: {
    bridge: "readerWindow",
    requests: { fullscreen: "reader:fullscreen" },
    events: {
      onFullscreen: "reader:fullscreen-changed",
      onLibraryChanged: "replica:library-changed",
      onTold: "replica:told",
      onSave: "replica:save",
    },
  },
  studio: {
    bridge: "studioWindow",
    requests: {},
    events: { onLibraryChanged: "replica:library-changed", onTold: "replica:told" },
  },
} as const;

export type MainRequest = (typeof channels.main.requests)[keyof typeof channels.main.requests];
