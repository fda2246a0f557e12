#include "indexer/command_line.h"

#include <cstdio>

#define PRODUCT "Orvendel " VEX_VERSION " " __DATE__ " release"

const char * GetProductLine ()
{
	return PRODUCT;
}

void PrintBanner ()
{
	printf ( PRODUCT "\n"
					 "Copyright (c) 2026, the indexer maintainers\n"
					 "Character data: Copyright (c) 1991-2026, Unicode, Inc.\n"
					 "All rights reserved\n"
					 "\n" );
}

void PrintHelp ()
{
	printf ( "Compiler: " __VERSION__ "\n\n"
			 "Built on: " VEX_BUILD_SYSTEM "\n\n"
			 "Configured with: " VEX_BUILD_OPTIONS "\n\n" );
	fputs ( "Usage: indexer [OPTIONS] [indexname1 [indexname2 [...]]]\n"
			"\n"
			"Options are:\n"
			"-h, --help\t\tdisplay this help message\n"
			"-v\t\t\tdisplay version information\n"
			"--config <file>\t\tread configuration from specified file\n"
			"\t\t\t(default is /etc/vexlor/vexlor.conf)\n"
			"--all\t\t\treindex all configured indexes\n"
			"--quiet\t\t\tbe quiet, only print errors\n"
			"--verbose [debug|debugv|debugvv]\n"
			"\t\t\tverbose indexing issues report\n"
			"--noprogress\t\tdo not display progress\n"
			"\t\t\t(automatically on if output is not to a tty)\n"
			"--rotate\t\tsend SIGHUP to lookupd when indexing is over\n"
			"\t\t\tto rotate updated indexes automatically\n"
			"--sighup-each\t\tsend SIGHUP to lookupd after each index\n"
			"\t\t\t(used with --rotate only)\n"
			"--buildstops <output.txt> <N>\n"
			"\t\t\tbuild top N stopwords and write them to given file\n"
			"--buildfreqs\t\tstore words frequencies to output.txt\n"
			"\t\t\t(used with --buildstops only)\n"
			"--merge <dst-index> <src-index>\n"
			"\t\t\tmerge 'src-index' into 'dst-index'\n"
			"\t\t\t'dst-index' will receive merge result\n"
			"\t\t\t'src-index' will not be modified\n"
			"--merge-dst-range <attr> <min> <max>\n"
			"\t\t\tfilter 'dst-index' on merge, keep only those documents\n"
			"\t\t\twhere 'attr' is between 'min' and 'max' (inclusive)\n"
			"--merge-klists\n"
			"--merge-killlists\tmerge src and dst k-lists (default is to discard them\n"
			"\t\t\tafter merge; note that src k-list applies anyway)\n"
			"--dump-rows <FILE>\tdump indexed rows into FILE\n"
			"--print-queries\t\tprint SQL queries (for debugging)\n"
			"--keep-attrs\t\tretain attributes from the old index\n"
			"Examples:\n"
			"indexer --quiet myidx1\treindex 'myidx1' defined in '/etc/vexlor/vexlor.conf'\n"
			"indexer --all\t\treindex all indexes defined in '/etc/vexlor/vexlor.conf'\n",
		stdout );
}
