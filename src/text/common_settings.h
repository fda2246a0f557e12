// Process-wide settings from the configuration.

#pragma once

#include "base/config_value.h"

/// The folder of the lemmatizer dictionaries.
extern CVexString g_sLemmatizerBase;
/// The stopword list with the name of this file among those that come with the engine.
CVexString vexGetSharedStopwords ( CVexString sFile );

// How the texts of JSON attributes are read.
extern bool g_bJsonStrict;			///< a wrong text fails the index
extern bool g_bJsonAutoconvNumbers; ///< texts that are numbers are stored as numbers
extern bool g_bJsonKeynamesToLowercase;
void vexSetJsonOptions ( bool bStrict, bool bAutoconvNumbers, bool bKeynamesToLowercase );

/// Sets all three from a section; dies of a wrong value.
void vexConfigureJson ( const CVexConfigSection & hSection );

/// Applies the common section; dies of a wrong value.
void vexConfigureCommon ( const CVexConfig & hConf );
/// Dies when two indexes share a path: they would overwrite each other.
void vexCheckDuplicatePaths ( const CVexConfig & hConf );
