import { type CountryCode, getCountries, getCountryCallingCode, parsePhoneNumberFromString } from 'libphonenumber-js/min';

export interface Country {
  code: CountryCode;
  name: string;
  callingCode: string;
}

export function countriesByName(): Country[] {
  const names = new Intl.DisplayNames('en', { type: 'region' });
  return getCountries()
    .map((code) => ({ code, name: names.of(code) ?? code, callingCode: `+${getCountryCallingCode(code)}` }))
    .sort((a, b) => a.name.localeCompare(b.name));
}

/** "+" and digits alone; undefined unless the text is a valid number. A text that begins with "+" names its own country. */
export function internationalForm(typed: string, country: CountryCode): string | undefined {
  const number = parsePhoneNumberFromString(typed.trim(), { defaultCountry: country, extract: false });
  return number?.isValid() ? number.number : undefined;
}
