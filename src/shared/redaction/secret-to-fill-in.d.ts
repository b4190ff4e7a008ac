/** Without blanks, quotes and signs of URLs, so that it is hidden as a whole wherever a secret is. */
export declare const SECRET_TO_FILL_IN = "***FILL-IN***";
/** Also marks the stars that an earlier hiding left. */
export declare function markSecrets(sql: string): string;
/** Why the text must not run yet; null when it may. */
export declare function unfilledSecretReason(sql: string): string | null;
