/** What members can choose and write in their own profiles. */

export const allRoles = ["Клиент", "Мастер", "Компания", "Поставщик", "Курьер"] as const;

/** How a courier delivers. */
export const courierWays = ["Пеший", "Авто", "Вело"] as const;

/** Who sees the confirmed phone number. */
export const phoneVisibilities = ["none", "contacts", "all"] as const;

/** Who may invite the member to communities. */
export const invitePolicies = ["contacts", "all", "selected", "none"] as const;

export const accountTypes = ["personal", "business"] as const;
export type ProfileAccountType = (typeof accountTypes)[number];

/** The longest line of information under a name, in visible signs. */
export const longestInformation: Record<ProfileAccountType, number> = { personal: 50, business: 300 };

/** The same in code units: one visible sign can consist of any number of them. */
export const mostRawLength = 12_000;
