import type { CountForms } from "../kit/formats";

/**
 * Work of an account that exists only on this device, because it couldn't be sent yet. Signing out would destroy it.
 */
export interface UnsentWork {
  /** Sends what can be sent without the user. Callers wait only a few seconds for it. */
  send?: (owner: string) => Promise<unknown>;
  count: (owner: string) => Promise<number>;
}

export interface UnsentKind {
  plural: string;
  forms: CountForms;
  open: () => Promise<UnsentWork>;
}

/** Each section with such work adds a line here. Before an exit, that work is then sent, counted and named. */
export const unsentKinds: UnsentKind[] = [
  {
    plural: "сообщения",
    forms: ["сообщение", "сообщения", "сообщений"],
    open: async () => (await import("../outbox/unsent-messages")).createUnsentMessages(),
  },
  {
    plural: "вложения",
    forms: ["вложение", "вложения", "вложений"],
    open: async () => (await import("../store/unsent-attachments")).createUnsentAttachments(),
  },
  {
    plural: "голосовые записи",
    forms: ["голосовая запись", "голосовые записи", "голосовых записей"],
    open: async () => (await import("../media/unsent-recordings")).voiceRecovery,
  },
  {
    plural: "видеозаписи",
    forms: ["видеозапись", "видеозаписи", "видеозаписей"],
    open: async () => (await import("../media/unsent-recordings")).videoCaptureRecovery,
  },
  {
    plural: "публикации",
    forms: ["публикация", "публикации", "публикаций"],
    open: async () => (await import("../groups/publication-entries")).createUnfinishedPublications(),
  },
  {
    plural: "Stories",
    forms: ["Stories", "Stories", "Stories"],
    open: async () => (await import("../stories/story-queue-entries")).createUnsentStories(),
  },
  {
    plural: "движения склада",
    forms: ["движение склада", "движения склада", "движений склада"],
    open: async () => (await import("../beauty/stock-outbox")).createUnconfirmedMovements(),
  },
  {
    plural: "черновики объявлений",
    forms: ["черновик объявления", "черновика объявлений", "черновиков объявлений"],
    open: async () => (await import("../market/market-draft-store")).createUnpublishedListings(),
  },
  {
    plural: "формы CRM",
    forms: ["форма CRM", "формы CRM", "форм CRM"],
    open: async () => (await import("../beauty/beauty-form-drafts")).createBeautyFormDrafts(),
  },
  {
    plural: "заметки",
    forms: ["заметка", "заметки", "заметок"],
    open: async () => (await import("../notes/unsent-notes")).createUnsentNotes(),
  },
  {
    plural: "черновики заметок",
    forms: ["черновик заметки", "черновика заметок", "черновиков заметок"],
    open: async () => (await import("../notes/note-drafts")).createNoteDrafts(),
  },
  {
    plural: "черновики знакомств",
    forms: ["черновик знакомств", "черновика знакомств", "черновиков знакомств"],
    open: async () => (await import("../dating/dating-durable-drafts")).createUnsentDating(),
  },
  {
    plural: "другие черновики",
    forms: ["черновик", "черновика", "черновиков"],
    open: async () => (await import("../store/unfinished-forms")).createUnfinishedForms(),
  },
];
