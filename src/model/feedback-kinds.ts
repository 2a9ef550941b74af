/** What one can write to the owner of the service about. */
export const feedbackKinds = { suggestion: "Предложение", bug: "Ошибка", complaint: "Жалоба" } as const;
