// Guesses by name which sites hold what people guard most. The guess only decides what is ticked at first.

export type SiteCategory = "ordinary" | "finance" | "health" | "government" | "passwords";

const SENSITIVE: [SiteCategory, RegExp][] = [
  [
    "finance",
    new RegExp(
      [
        "bank|banc[ao]|banque|sparkasse|raiffeisen|credit|kredit|loan|mortgage|insur|versicherung|broker|invest",
        "trading|wealth|payment|wallet|crypto|bitcoin|coinbase|binance|kraken|paypal|venmo|stripe|klarna|revolut",
        "^(chase|wellsfargo|citi|hsbc|barclays|lloyds|natwest|santander|bbva|ing|ubs|usaa|pnc|td|rbc)\\.",
        "^(capitalone|americanexpress|amex|discover|fidelity|schwab|vanguard|etrade|robinhood|wise|n26|monzo)\\.",
        "^(intuit|turbotax|hrblock|elster|datev|xero|quickbooks)\\.",
      ].join("|"),
    ),
  ],
  ["health", /health|medic|clinic|klinik|hospital|pharma|doctor|patient|therap|krankenkasse|mychart/],
  ["government", /(^|\.)(gov|mil|gouv|gob|govt|gc|admin)(\.[a-z]{2})?$|^(gov|service)\.[a-z]{2}$/],
  ["passwords", /^(1password|bitwarden|lastpass|dashlane|keepersecurity|nordpass|proton|okta|auth0)\./],
];

export function categoryOf(site: string): SiteCategory {
  return SENSITIVE.find(([, names]) => names.test(site))?.[0] ?? "ordinary";
}
